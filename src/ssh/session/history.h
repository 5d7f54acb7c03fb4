#pragma once

#include "ssh/session/modes.h"
#include "utils/bytes.h"

#include <boost/describe/class.hpp>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

namespace velith::ssh {

struct TerminalSize {
    std::uint32_t columns = 0;
    std::uint32_t rows = 0;

    bool operator==(const TerminalSize&) const = default;
};
BOOST_DESCRIBE_STRUCT(TerminalSize, (), (columns, rows))

// What a terminal has printed lately, for views that attach later.
class TerminalHistory {
  public:
    static constexpr std::size_t most_bytes = 8 * 1024 * 1024;

    // Drops the oldest output to make room. The newest always stays, however large it is.
    void push(Bytes output);

    // Notes the size for which programs print from now on.
    void set_terminal(TerminalSize size) { terminal_ = size; }

    // The terminal's size stays as it is.
    void clear();

    // Begins with the modes that the dropped output has left on: a program sets them once, at its start.
    std::vector<Bytes> chunks() const;

    // For which size each of these chunks was printed, zeros where none was noted yet. What was printed into
    // a certain row of the screen has its place only there, and a shell goes up by the rows of its line.
    std::vector<TerminalSize> sizes() const;

    std::size_t size() const { return size_; }

  private:
    std::deque<Bytes> chunks_;
    std::deque<TerminalSize> sizes_; // one for each chunk
    std::size_t size_ = 0;
    TerminalSize terminal_;
    TerminalModes modes_; // as they were before the first chunk
};

} // namespace velith::ssh
