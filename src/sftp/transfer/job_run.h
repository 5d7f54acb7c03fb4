#pragma once

#include "sftp/client/client.h"
#include "sftp/transfer/queue_state.h"
#include "sftp/transfer/stall_watchdog.h"

namespace velith::sftp {

// One run of a job, from its first byte, with its share of the queue.
struct JobRun {
    void report_progress(std::uint64_t transferred);
    void set_owns_destination(bool owns);
    // Makes the path the job's destination. False when another job has it.
    bool claim_destination(const std::string& path);

    TransferJob job;
    bool owns_destination = false;
    std::shared_ptr<SftpClient> sftp;
    SharedQueueState queue;
    shell::App app;
    TransferActivity activity;
    // Only looked at, between two steps: whoever cancels still wants the half file removed.
    std::stop_token cancel;
    // Ends every request. From then on the job isn't this run's any more.
    std::stop_token stalled;
};

} // namespace velith::sftp
