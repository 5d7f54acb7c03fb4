#pragma once

#include "utils/clock.h"

#include <atomic>

namespace velith::support {

// Stands still until the test moves it.
class MovedClock : public Clock {
  public:
    std::chrono::steady_clock::time_point monotonic() const override {
        return std::chrono::steady_clock::time_point(std::chrono::milliseconds(passed_.load()));
    }

    std::chrono::milliseconds since_boot() const override {
        return std::chrono::milliseconds(passed_ + slept_);
    }

    void move_by(std::chrono::milliseconds time) { passed_ += time.count(); }

    // As when the computer is suspended.
    void sleep_for(std::chrono::milliseconds time) { slept_ += time.count(); }

  private:
    std::atomic<std::int64_t> passed_ = 0;
    std::atomic<std::int64_t> slept_ = 0;
};

} // namespace velith::support
