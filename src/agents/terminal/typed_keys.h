#pragma once

#include <deque>
#include <string>
#include <string_view>

namespace velith::agents {

// What an agent has typed into a terminal and can still run: what Enter may not have run yet, and lines that
// a shell takes for the start of a command, as it does after a backslash or within quotes. The terminal
// needn't show any of it: a program can switch the echo off, or paint over the lines.
class TypedKeys {
  public:
    // The most that is kept, in bytes. The newest keys stay.
    static constexpr std::size_t most = 16'384;
    // How long the start of a command can stay: until the agent has sent something so many times since. Each
    // was a question of its own, if the user was asked.
    static constexpr std::size_t kept_sendings = 3;

    // Call it once for all that is sent at a time.
    void add(std::string_view keys);
    // In the form of `visible_input`. Empty when nothing was typed.
    std::string shown() const;

    // The number of all bytes that were ever typed: it tells whether others came since.
    std::size_t count() const { return count_; }

  private:
    void forget(std::size_t length);

    std::string keys_;
    std::deque<std::size_t> sizes_; // of what was sent at a time
    std::size_t open_sendings_ = 0; // how many of them Enter may not have run
    std::size_t count_ = 0;
    bool is_cut_ = false;
    bool has_control_ = false; // control keys were typed since the last Enter
    bool is_pasting_ = false;
};

} // namespace velith::agents
