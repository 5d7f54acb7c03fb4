#pragma once

#include <string>
#include <string_view>

namespace velith::agents {

// What an agent has typed into a terminal and Enter may not have run yet. The terminal needn't show it: a
// program can switch the echo off, or paint over the line.
class TypedKeys {
  public:
    // The most that is kept, in bytes. The newest keys stay.
    static constexpr std::size_t most = 16'384;

    void add(std::string_view keys);
    // In the form of `visible_input`. Empty when nothing is left.
    std::string shown() const;

  private:
    std::string keys_;
    bool is_cut_ = false;
    bool has_control_ = false; // control keys were typed since the last Enter
    bool is_pasting_ = false;
};

} // namespace velith::agents
