#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"
#include "sftp/transfer/queue_state.h"
#include "utils/clock.h"

namespace velith::sftp {

// The client that a session uses now. Called without the queue's lock.
using ClientOfSession =
    std::function<Result<std::shared_ptr<SftpClient>, AppError>(const std::string& session_id)>;

// How long a job may go without any progress.
struct StallLimit {
    std::chrono::seconds time{60};
    const Clock* clock = &system_time();
    // How long a session waits for a cancelled upload before it is hung up. It ignores `clock`.
    std::chrono::seconds at_hang_up{5};
};

// The life of one transfer thread: runs one job after the other, until the token is asked to stop.
void work_on_jobs(const SharedQueueState& queue, const ClientOfSession& client_of, StallLimit stall_limit,
                  const std::stop_token& stop);

} // namespace velith::sftp
