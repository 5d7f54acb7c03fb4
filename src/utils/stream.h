#pragma once

#include "utils/result.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <stop_token>
#include <string>

namespace velith {

// The interface of every byte stream: an SSH channel, a socket, a child's pipes. All calls block, may come
// from any thread, and end early with an error when their token is asked to stop or the stream is closed. One
// thread may read while another writes.
class Stream {
  public:
    virtual ~Stream() = default;

    // At least one byte, or 0 at the end of the stream.
    virtual Result<std::size_t, std::string> read(std::span<std::uint8_t> buffer,
                                                  std::stop_token stop = {}) = 0;
    virtual Result<void, std::string> write_all(std::span<const std::uint8_t> bytes,
                                                std::stop_token stop = {}) = 0;
    // The other side then reads the end of the stream. This side can go on reading.
    virtual Result<void, std::string> end_writing() = 0;
    // Wakes everyone who waits on the stream.
    virtual void close() = 0;
};

} // namespace velith
