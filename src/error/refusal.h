#pragma once

#include "error/described.h"

#include <concepts>
#include <string>
#include <utility>

namespace velith {

// The failure of a command, as the text that the page gets. Errors convert to it with their user message.
class Refusal {
  public:
    template <std::convertible_to<std::string> Text>
    Refusal(Text&& text) : text_(std::forward<Text>(text)) {}

    Refusal(const error::Described& error) : text_(error.user_message()) {}

    const std::string& user_message() const { return text_; }

    bool operator==(const Refusal&) const = default;

  private:
    std::string text_;
};

} // namespace velith
