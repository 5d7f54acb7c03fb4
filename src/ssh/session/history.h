#pragma once

#include "utils/bytes.h"

#include <cstddef>
#include <deque>
#include <vector>

namespace velith::ssh {

// What a terminal has printed lately, for views that attach later.
class TerminalHistory {
  public:
    static constexpr std::size_t most_bytes = 8 * 1024 * 1024;
    static constexpr std::size_t most_chunks = 10'000;

    // Drops the oldest chunks to make room. The newest chunk always stays, however large it is.
    void push(Bytes chunk);
    void clear();

    std::vector<Bytes> chunks() const { return {chunks_.begin(), chunks_.end()}; }

  private:
    std::deque<Bytes> chunks_;
    std::size_t size_ = 0;
};

} // namespace velith::ssh
