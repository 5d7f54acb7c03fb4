#pragma once

#include "utils/bytes.h"

#include <chrono>
#include <optional>

namespace velith::agents {

// Keeps the beginning and the end of one stream of a command, and counts what lies between.
class CappedOutput {
  public:
    struct Kept {
        std::string text; // UTF-8
        std::uint64_t left_out = 0;
    };

    explicit CappedOutput(std::size_t cap = 65'536) : head_size_(cap / 2), tail_size_(cap - cap / 2) {}

    void push(ByteView bytes);
    Kept finish() const;

  private:
    std::size_t head_size_;
    std::size_t tail_size_;
    std::string head_;
    std::string tail_;
    std::uint64_t total_ = 0;
};

struct ExecOutput {
    CappedOutput::Kept out;
    CappedOutput::Kept err;
    std::optional<std::uint32_t> exit_code;
    std::optional<std::string> exit_signal;
    bool timed_out = false;
    bool was_lost = false; // with its connection

    bool has_ended() const { return exit_code || exit_signal; }

    // The text that the agent gets.
    std::string render(std::chrono::seconds timeout) const;
};

} // namespace velith::agents
