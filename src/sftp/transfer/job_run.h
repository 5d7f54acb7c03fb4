#pragma once

#include "sftp/client/client.h"
#include "sftp/transfer/queue_state.h"
#include "sftp/transfer/stall_watchdog.h"

namespace velith::sftp {

// One run of a job, with its share of the queue.
struct JobRun {
    ~JobRun();

    // These take what was asked before the job ran, as far as it is still good.
    Found remote_status(const std::string& path, Links links);
    Answer<RemoteFile> open_source();
    Answer<RemoteFile> open_remote(OpenMode mode, const Attributes& attributes = {});

    // How much of the file an earlier run has brought.
    std::uint64_t take_half();
    // False when the job is cancelled, and not only paused: then nobody wants what it has brought.
    bool keep_half(std::uint64_t size);

    void report_progress(std::uint64_t transferred);
    void set_owns_destination(bool owns);
    // Makes the path the job's destination. False when another job has it.
    bool claim_destination(const std::string& path);

    TransferJob job;
    std::uint32_t new_permissions = 0666; // of the destination, if it is made
    bool owns_destination = false;
    FileStatus source, target; // as the conflict check has found them
    std::shared_ptr<SftpClient> sftp;
    std::shared_ptr<AskedAhead> asked_ahead; // null when nothing was
    bool has_old_status = false;             // the last one came from there
    bool found_nothing_ahead = false;        // at the destination of an upload
    SharedQueueState queue;
    shell::App app;
    TransferActivity activity;
    // Checked only between two steps, so that a cancelled run can still remove its partial file.
    std::stop_token cancel;
    // Set by the watchdog. It aborts every request, and the run must not touch the job afterwards.
    std::stop_token stalled;
};

} // namespace velith::sftp
