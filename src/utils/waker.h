/*
 * Wraps an eventfd: wake() raises its counter, which makes descriptor() readable to a thread that
 * polls it, and clear() resets the counter so that the next wait blocks again.
 */
#pragma once

#include "utils/descriptor.h"

#include <cstdint>
#include <sys/eventfd.h>

namespace velith {

// Ends another thread's wait for descriptors.
class Waker {
  public:
    bool is_ready() const { return static_cast<bool>(event_); }

    void wake() const {
        const std::uint64_t one = 1;
        [[maybe_unused]] auto ignored = write(event_.get(), &one, sizeof one);
    }

    // One read takes all wakes so far. With none pending it fails at once.
    void clear() const {
        std::uint64_t count;
        [[maybe_unused]] auto ignored = read(event_.get(), &count, sizeof count);
    }

    int descriptor() const { return event_.get(); }

  private:
    Descriptor event_{eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};
};

} // namespace velith
