#pragma once

#include "sftp/client/client.h"
#include "sftp/transfer/queue_state.h"
#include "sftp/transfer/stall_watchdog.h"

namespace velith::sftp {

// One run of a job, and all that it needs for that.
struct JobRun {
    ~JobRun();

    // The first two use answers that the server gave before the job ran, if these are still fresh.
    Found remote_status(const std::string& path, Links links);
    Answer<RemoteFile> open_source();
    Answer<RemoteFile> open_remote(const std::string& path, OpenMode mode, const Attributes& attributes = {});

    HalfPlace half_place() const;
    // What an earlier run has copied of this file. Only a guess: both files can have been changed since, or a
    // download's source can be another server's.
    std::optional<Half> half();
    // Remembers for the next run how many bytes this one has copied.
    void note_half(std::uint64_t size);
    void forget_half();
    // Whether an earlier run has left its half at the destination itself. Somebody can have replaced it
    // since.
    bool has_left_half();

    // Whether the run writes a new file beside the old one, which that replaces once it is whole.
    bool writes_beside() const;

    void report_progress(std::uint64_t transferred);
    // Tells how many bytes an earlier run has transferred, behind which this one goes on.
    void report_kept(std::uint64_t size);
    // How much of the copy was read back so far.
    void report_check(std::uint64_t checked, std::uint64_t transferred);
    void set_owns_destination(bool owns);
    // Makes the path the job's destination. False when another job has it.
    bool claim_destination(const std::string& path);

    TransferJob job;
    std::string wanted_path;              // the destination before the policy "rename" gave another name
    std::string written_path;             // the job's destination, or the new file beside it
    bool must_write_old = false;          // as no other file can take the destination's place
    std::uint32_t new_permissions = 0666; // of the destination, if it is made
    bool owns_destination = false;
    std::optional<ConflictFileInfo> agreed; // see StoredJob
    FileStatus source;                      // as the conflict check has found it
    // The old file as the check has found it, if a change since then isn't to be lost with it.
    std::optional<FileStatus> replaces;
    bool has_old_changed = false; // since the check
    bool is_save = false;         // by another program, so that the server's file is new and not a copy
    std::optional<FileStatus> read_back; // of a save: the server's file when it was last found to be equal
    std::string digest;                  // of its content then
    std::shared_ptr<SftpClient> sftp;
    std::shared_ptr<SftpClient> session_client; // the session's, where `sftp` may be one of for_one_work()
    std::shared_ptr<AskedAhead> asked_ahead;    // null when nothing was asked before the run
    bool has_old_status = false;                // the last status came from `asked_ahead`
    bool found_nothing_before = false;          // there was no file at the destination, and may be one by now
    SharedQueueState queue;
    shell::App app;
    TransferActivity activity;
    // Checked only between two steps, so that a cancelled run can still remove its partial file.
    std::stop_token cancel;
    // Set by the watchdog. It aborts every request, and the run must not touch the job afterwards.
    std::stop_token stalled;
};

} // namespace velith::sftp
