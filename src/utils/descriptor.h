/*
 * Closes its descriptor exactly once: moving or releasing leaves -1 behind, which counts as empty.
 */
#pragma once

#include <unistd.h>
#include <utility>

namespace velith {

// Owns a file descriptor.
class Descriptor {
  public:
    Descriptor() = default;

    explicit Descriptor(int fd) : fd_(fd) {}

    Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}

    Descriptor& operator=(Descriptor&& other) noexcept {
        // The old descriptor isn't closed here but passes to the other object, which closes it
        // when it is destroyed.
        std::swap(fd_, other.fd_);
        return *this;
    }

    ~Descriptor() { close(); }

    int get() const { return fd_; }

    explicit operator bool() const { return fd_ >= 0; }

    int release() { return std::exchange(fd_, -1); }

    void close() {
        if (fd_ >= 0)
            ::close(std::exchange(fd_, -1));
    }

  private:
    int fd_ = -1;
};

} // namespace velith
