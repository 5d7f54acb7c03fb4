#pragma once

#include "error/described.h"

#include <concepts>
#include <string>
#include <utility>

namespace velith {

// The failure of a command, as the text that the page gets. Errors convert to it with their user message, and
// keep their display text for the log.
class Refusal {
  public:
    template <std::convertible_to<std::string> Text>
    Refusal(Text&& text) : text_(std::forward<Text>(text)), display_(text_) {}

    Refusal(const error::Described& error) : text_(error.user_message()), display_(error.display()) {}

    const std::string& user_message() const { return text_; }

    const std::string& display() const { return display_; }

    bool operator==(const Refusal& other) const { return text_ == other.text_; }

  private:
    std::string text_;
    std::string display_;
};

} // namespace velith
