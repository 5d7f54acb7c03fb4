#pragma once

#include "ssh/session/modes.h"
#include "utils/bytes.h"

#include <cstddef>
#include <deque>
#include <vector>

namespace velith::ssh {

// What a terminal has printed lately, for views that attach later.
class TerminalHistory {
  public:
    static constexpr std::size_t most_bytes = 8 * 1024 * 1024;

    // Drops the oldest output to make room. The newest always stays, however large it is.
    void push(Bytes output);

    void clear() { *this = {}; }

    // Begins with the modes that the dropped output has left on: a program sets them once, at its start.
    std::vector<Bytes> chunks() const;

    std::size_t size() const { return size_; }

  private:
    std::deque<Bytes> chunks_;
    std::size_t size_ = 0;
    TerminalModes modes_; // as they were before the first chunk
};

} // namespace velith::ssh
