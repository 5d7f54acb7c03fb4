#pragma once

#include "utils/bytes.h"

#include <deque>

namespace velith::sftp {

// The buffers that one upload or download copies its file with. For one thread at a time.
class BufferPool {
  public:
    BufferPool(std::size_t buffer_size, std::size_t max_buffers)
        : buffer_size_(buffer_size), max_buffers_(max_buffers) {}

    // Always of the full size, and all zero.
    Bytes get_buffer() {
        Bytes buffer;
        if (!buffers_.empty()) {
            buffer = std::move(buffers_.front());
            buffers_.pop_front();
        }
        buffer.assign(buffer_size_, 0);
        return buffer;
    }

    void return_buffer(Bytes buffer) {
        if (buffers_.size() < max_buffers_)
            buffers_.push_back(std::move(buffer));
    }

  private:
    std::deque<Bytes> buffers_;
    std::size_t buffer_size_;
    std::size_t max_buffers_;
};

} // namespace velith::sftp
