/*
 * Runs work in a separate task and watches its progress from the calling thread.
 */
#include "sftp/transfer/stall_watchdog.h"

#include "utils/tasks.h"

namespace velith::sftp {

bool with_stall_watchdog(std::chrono::steady_clock::duration limit, const TransferActivity& activity,
                         std::move_only_function<void(std::stop_token)> work) {
    const auto done = std::make_shared<tasks::Event>();
    std::stop_source stalled;
    tasks::spawn([done, token = stalled.get_token(), work = std::move(work)]() mutable {
        work(token);
        done->set();
    });
    // With a limit of 30 s and 10 s idle, it waits 20 s. Progress made 5 s before it wakes gives
    // another 25 s.
    for (auto idle = activity.idle_for(); idle < limit; idle = activity.idle_for())
        if (done->wait({}, std::chrono::steady_clock::now() + (limit - idle)))
            return true;
    stalled.request_stop();
    return false;
}

} // namespace velith::sftp
