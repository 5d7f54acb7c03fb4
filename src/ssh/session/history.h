#pragma once

#include "ssh/session/modes.h"
#include "utils/bytes.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

namespace velith::ssh {

// What a terminal has printed lately, for views that attach later.
class TerminalHistory {
  public:
    static constexpr std::size_t most_bytes = 8 * 1024 * 1024;

    // Drops the oldest output to make room. The newest always stays, however large it is.
    void push(Bytes output);

    // Notes the height for which programs print from now on.
    void set_rows(std::uint32_t rows) { rows_ = rows; }

    // The height stays as it is.
    void clear();

    // Begins with the modes that the dropped output has left on: a program sets them once, at its start.
    std::vector<Bytes> chunks() const;

    // For which height each of these chunks was printed, 0 where none was noted yet. What was printed into a
    // certain row of the screen has its place only there.
    std::vector<std::uint32_t> heights() const;

    std::size_t size() const { return size_; }

  private:
    std::deque<Bytes> chunks_;
    std::deque<std::uint32_t> heights_; // one for each chunk
    std::size_t size_ = 0;
    std::uint32_t rows_ = 0;
    TerminalModes modes_; // as they were before the first chunk
};

} // namespace velith::ssh
