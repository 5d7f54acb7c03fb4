#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"
#include "sftp/transfer/queue_state.h"
#include "sftp/transfer/stall_watchdog.h"

namespace velith::sftp {

// How a run ends.
struct Ending {
    Ending(JobStatus status = JobStatus::Completed) : status(status) {}

    Ending(std::string message) : status(JobStatus::Failed), message(std::move(message)) {}

    Ending(const AppError& error) : Ending(error.display()) {}

    Ending(JobConflictPayload question) : status(JobStatus::Conflict), question(std::move(question)) {}

    JobStatus status;
    std::optional<std::string> message;
    std::optional<JobConflictPayload> question; // for the user
};

// One run of a job, and all that it needs for that.
struct JobRun {
    ~JobRun();

    // The first two use answers that the server gave before the job ran, if these are still fresh.
    Found remote_status(const std::string& path, Links links);
    Answer<RemoteFile> open_source();
    Answer<RemoteFile> open_to_read(const std::string& path);

    // Calls `open` until it succeeds, three times at most. The files that are open ahead for later jobs may
    // be all that the server allows, so they are closed.
    template <class Open>
    std::invoke_result_t<Open> with_free_handles(const Open& open) {
        for (int tries_left = 2;; --tries_left) {
            auto opened = open();
            if (opened || !opened.error().is(StatusCode::failure) || tries_left == 0)
                return opened;
            close_what_is_open_ahead();
        }
    }

    void close_what_is_open_ahead();

    // `checked` is how much of the copy was read back so far.
    void report_progress(std::uint64_t transferred, std::optional<std::uint64_t> checked = {});
    // Tells how many bytes an earlier run has transferred, behind which this one goes on.
    void report_kept(std::uint64_t size);
    // The old file itself is open to be written, and nobody stops half-way through it.
    void forbid_stopping();
    // Makes the path the job's destination. False when another job has it.
    bool claim_destination(const std::string& path);

    TransferJob job;
    std::string wanted_path; // the destination before the policy "rename" gave another name
    bool owns_destination = false;
    std::optional<Stamp> expected; // of the file that may be replaced, if not any
    FileStatus source;             // as the conflict check has found it
    bool is_save = false;          // by another program, so that the server's file is new and not a copy
    std::function<void(const std::optional<Stamp>&)>
        on_found;                      // for a save that may replace whatever is there
    std::optional<Stamp> uploaded;     // once it is whole
    std::optional<ReadBack> read_back; // of the half with which this run goes on, or which it leaves
    std::shared_ptr<SftpClient> sftp;
    std::shared_ptr<SftpClient> session_client; // the session's, where `sftp` may be one of for_one_work()
    std::shared_ptr<AskedAhead> asked_ahead;    // null when nothing was asked before the run
    bool has_old_status = false;                // the last status came from `asked_ahead`
    SharedQueueState queue;
    NewFilesNote new_files_note;
    shell::App app;
    TransferActivity activity;
    // Checked only between two steps, so that a cancelled run can still remove its partial file.
    std::stop_token cancel;
    // Set by the watchdog. It aborts every request, and the run must not touch the job afterwards.
    std::stop_token stalled;
};

} // namespace velith::sftp
