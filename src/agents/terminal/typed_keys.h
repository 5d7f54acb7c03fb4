#pragma once

#include <string>
#include <string_view>

namespace velith::agents {

// What an agent has typed into a terminal and Enter may not have run yet, and the last lines before that: a
// line can go on in the next one, after a backslash or within quotes, and SQL does so until its semicolon.
// The terminal needn't show any of it: a program can switch the echo off, or paint over the lines.
class TypedKeys {
  public:
    // The most that is kept, in bytes. The newest keys stay.
    static constexpr std::size_t most = 16'384;
    // How many lines stay once Enter has run them.
    static constexpr int most_run_lines = 3;

    void add(std::string_view keys);
    // In the form of `visible_input`. Empty when nothing was typed.
    std::string shown() const;

    // The number of all bytes that were ever typed: it tells whether others came since.
    std::size_t count() const { return count_; }

  private:
    void forget_run_lines();

    std::string keys_;
    std::size_t count_ = 0;
    bool is_cut_ = false;
    bool has_control_ = false; // control keys were typed since the last Enter
    bool is_pasting_ = false;
};

} // namespace velith::agents
