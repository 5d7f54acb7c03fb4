#pragma once

#include "cache/files/device_cache.h"
#include "kt/trust.h"
#include "utils/clock.h"

namespace velith::kt {

// The cache, the trusted tables and the clock that all checks of keys use while the program runs.
struct Transparency {
    // Only tests bring a trust or a clock of their own.
    explicit Transparency(cache::DeviceCache& device, const Trust* trust = nullptr,
                          const Clock& clock = system_time())
        : device(device), trust_(trust), clock_(clock) {}

    const Trust& trust() const { return trust_ ? *trust_ : built_in_trust(); }

    Result<std::uint64_t, std::string> now_ms() const {
        const auto now = clock_.utc_ms();
        if (now < 0)
            return Fail(std::string("The system clock is before 1970"));
        return now;
    }

    Result<std::uint64_t, std::string> now_seconds() const { return TRY(now_ms()) / 1000; }

    cache::DeviceCache& device;

  private:
    const Trust* trust_;
    const Clock& clock_;
};

} // namespace velith::kt
