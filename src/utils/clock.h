#pragma once

#include <chrono>
#include <cstdint>

namespace velith {

// Handed to whatever a test must be able to put at another time.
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
};

inline const Clock& system_time() {
    static const Clock clock;
    return clock;
}

} // namespace velith
