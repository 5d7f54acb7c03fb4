#pragma once

#include "utils/clock.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <stop_token>

namespace velith::sftp {

// When a job last made progress: it tells a slow transfer from one that is stuck.
class TransferActivity {
  public:
    explicit TransferActivity(const Clock& clock)
        : clock_(clock), last_progress_(clock.monotonic()), last_excuse_(clock.monotonic()) {}

    void touch() { last_progress_ = clock_.monotonic(); }

    // The job has a reason to wait, so this is no stall. Gives the time since its last progress.
    std::chrono::steady_clock::duration excuse() {
        last_excuse_ = clock_.monotonic();
        return last_excuse_.load() - last_progress_.load();
    }

    std::chrono::steady_clock::duration idle_for() const {
        const auto now = clock_.monotonic(); // read before the others: a delay in between isn't a stall
        return now - std::max(last_progress_.load(), last_excuse_.load());
    }

  private:
    const Clock& clock_;
    std::atomic<std::chrono::steady_clock::time_point> last_progress_;
    std::atomic<std::chrono::steady_clock::time_point> last_excuse_;
};

// Runs the work, and returns false if it makes no progress for the whole limit. The work's token is then
// asked to stop, but its end isn't awaited, since nothing interrupts a call into a dead network drive. So the
// work must own all that it uses.
[[nodiscard]] bool with_stall_watchdog(std::chrono::steady_clock::duration limit,
                                       const TransferActivity& activity,
                                       std::move_only_function<void(std::stop_token)> work);

} // namespace velith::sftp
