#pragma once

#include "utils/clock.h"

#include <atomic>
#include <functional>
#include <stop_token>

namespace velith::sftp {

// When a job last made progress: it tells a slow transfer from one that is stuck.
class TransferActivity {
  public:
    explicit TransferActivity(const Clock& clock) : clock_(clock), last_progress_(clock.monotonic()) {}

    void touch() { last_progress_ = clock_.monotonic(); }

    std::chrono::steady_clock::duration idle_for() const {
        const auto now = clock_.monotonic(); // read before last_progress_: a delay in between isn't a stall
        return now - last_progress_.load();
    }

  private:
    const Clock& clock_;
    std::atomic<std::chrono::steady_clock::time_point> last_progress_;
};

// Runs the work, and returns false if it makes no progress for the whole limit. The work's token is then
// asked to stop, but its end isn't awaited, since nothing interrupts a call into a dead network drive. So the
// work must own all that it uses.
[[nodiscard]] bool with_stall_watchdog(std::chrono::steady_clock::duration limit,
                                       const TransferActivity& activity,
                                       std::move_only_function<void(std::stop_token)> work);

} // namespace velith::sftp
