#pragma once

#include "sftp/files/file_status.h"
#include "sftp/transfer/halves.h"
#include "sftp/transfer/look_ahead.h"
#include "sftp/transfer/new_files_note.h"
#include "sftp/transfer/scheduler.h"
#include "shell/app.h"
#include "utils/guarded.h"

#include <unordered_map>

namespace velith::sftp {

struct StoredJob {
    TransferJob record;
    std::uint64_t place = 0;
    // The session's client when the job was queued, until it has finished: the session may become root
    // meanwhile, or drop root, but no file is to belong to another user than the rest of its folder. Null for
    // a job that takes the client of the time at which it starts, as a retry does.
    std::shared_ptr<SftpClient> sftp;
    // The job has opened its destination and neither finished nor removed it: the file there is its own
    // partial copy.
    bool owns_destination = false;
    // The file that somebody has agreed to overwrite, as the question has shown it, until a run has changed
    // it. Set by the first answer only: a log that grows all the time would be asked about without end.
    std::optional<Stamp> expected;
    bool has_agreed = false;
};

// An upload that brings what another program has saved to the server.
struct SaveUpload {
    std::optional<Stamp> replaces; // nothing if whatever is there may be lost
    // Called when the upload has ended, before anybody else is told, unless the server's file is as it was.
    // Without a stamp, half of the save is there.
    std::function<void(const std::optional<Stamp>&)> ended;
    // Called with what is there, if that may be lost whatever it is. Should the upload fail, the next one may
    // replace just that, and nothing that somebody saves until then.
    std::function<void(const std::optional<Stamp>&)> found = {};
};

// Called for each upload that starts.
using UploadListener = std::function<std::optional<SaveUpload>(const TransferJob&)>;

// All that commands and transfer threads share, under one lock: a token is fired, a status set and its event
// queued in one step.
struct QueueState {
    QueueState(shell::App app, const Clock& clock)
        : app(std::move(app)), new_files_note(this->app.paths().data / "new-files"), look_ahead(clock) {}

    StoredJob* find(const std::string& job_id);
    void add(TransferJob job, std::shared_ptr<SftpClient> sftp = {});
    // Nothing else changes a job's status.
    void set_job_status(StoredJob& job, JobStatus status, std::optional<std::string> message = {});
    void set_pending_conflict(StoredJob& job, JobConflictPayload conflict);
    // The answer to the job's question is to overwrite the file. Call it before the status changes.
    void agree_to_overwrite(StoredJob& job);

    void fire_token(const std::string& job_id);

    shell::App app;
    NewFilesNote new_files_note;
    UploadListener on_upload;
    std::unordered_map<std::string, StoredJob> jobs;
    std::map<std::uint64_t, StoredJob*> job_order; // by `place`: in the order in which they were added
    std::vector<TransferBatch> batches;
    std::map<std::string, JobConflictPayload> pending_conflicts;
    Scheduler scheduler;
    LookAhead look_ahead;
    // A job keeps its slot and its token until its run has ended, whatever its status has become: after a
    // pause, the run still removes its partial file. While it writes an old file itself, the token can't be
    // fired.
    std::vector<TransferJob> transfer_slots;
    std::map<std::string, std::stop_source> cancel_tokens;
    // The names that the policy "rename" has reserved, with the jobs' ids. Their files may not exist yet.
    std::map<End, std::string> given_names;
    Halves halves;
    std::uint64_t next_place = 0;
    std::uint64_t owner_changes = 0;
    bool is_shut_down = false; // no job starts any more
};

using SharedQueueState = std::shared_ptr<Watched<QueueState>>;

bool is_finished(JobStatus status);

} // namespace velith::sftp
