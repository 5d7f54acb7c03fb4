#pragma once

#include <chrono>
#include <cstdint>
#include <ctime>

namespace velith {

// A clock that tests can replace.
class Clock {
  public:
    virtual ~Clock() = default;

    virtual std::int64_t utc_ms() const {
        using namespace std::chrono;
        return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
    }

    virtual std::chrono::steady_clock::time_point monotonic() const {
        return std::chrono::steady_clock::now();
    }

    // Unlike the monotonic clock, this one goes on while the computer sleeps.
    virtual std::chrono::milliseconds since_boot() const {
        timespec now{};
        clock_gettime(CLOCK_BOOTTIME, &now);
        return std::chrono::seconds(now.tv_sec) + std::chrono::milliseconds(now.tv_nsec / 1'000'000);
    }
};

inline const Clock& system_time() {
    static const Clock clock;
    return clock;
}

} // namespace velith
