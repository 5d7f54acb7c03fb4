#pragma once

#include "sftp/transfer/worker.h"
#include "utils/tasks.h"

#include <array>

namespace velith::sftp {

// The uploads and downloads of all sessions, and the two threads that run them. Of the calls, only
// `shut_down` waits for transfers. An action that a job's status doesn't allow changes nothing and is no
// failure.
class TransferQueue {
  public:
    TransferQueue(shell::App app, ClientOfSession client_of, StallLimit stall_limit = {});

    Result<std::shared_ptr<SftpClient>, AppError> client_of(const std::string& session_id) const {
        return client_of_(session_id);
    }

    void on_upload(UploadListener listener) { state_->lock()->on_upload = std::move(listener); }

    // The jobs work through this client, or without one through the session's at their start.
    std::string enqueue(TransferJob job, std::shared_ptr<SftpClient> sftp = {});
    // Adds both at once, since a batch without jobs would count as finished.
    void enqueue_batch(const TransferBatch& batch, std::vector<TransferJob> jobs,
                       const std::shared_ptr<SftpClient>& sftp = {});

    std::vector<TransferJob> list_jobs(const std::string& session_id);
    std::vector<TransferJob> list_all_jobs();
    std::vector<TransferBatch> list_batches(const std::string& session_id);
    std::optional<JobConflictPayload> get_job_conflict(const std::string& job_id);
    // Also removes the batches that this leaves empty.
    void clear_finished_jobs(const std::string& session_id);

    // Refused, as cancel_job() is, while the job writes an old file itself.
    Result<void, AppError> pause_job(const std::string& job_id);
    // A paused job starts again from the first byte, unless only the check of its upload was left. A job that
    // stopped at a conflict overwrites the file that is there.
    Result<void, AppError> resume_job(const std::string& job_id);
    Result<void, AppError> cancel_job(const std::string& job_id);
    Result<void, AppError> resolve_conflict(const std::string& job_id, ConflictPolicy policy);
    Result<void, AppError> retry_job(const std::string& job_id);

    // For a change of account, once jobs can't find the old account's sessions any more.
    void cancel_running_jobs();

    // For the end of the program: cancels what runs and waits until the half files are gone, a few seconds at
    // most.
    void shut_down();

    // Call it before hanging a session up: a cancelled upload still needs the session to remove its partial
    // file, and one that can't be cancelled to finish its file. The returned function waits for that, a few
    // seconds at most, and works even when the queue is gone.
    std::function<void()> cancelled_uploads_of(const std::string& session_id) const;

  private:
    void remove_waiting_copy(const StoredJob& job);
    Result<void, AppError> change_job(const std::string& job_id, std::string_view action,
                                      std::initializer_list<JobStatus> allowed,
                                      const std::function<void(QueueState&, StoredJob&)>& change);

    ClientOfSession client_of_;
    std::chrono::seconds wait_at_hang_up_;
    SharedQueueState state_;
    std::array<tasks::Task, 2> workers_;
};

// The name of an enum's value as log lines have it: "Queued", "OverwriteIfNewer".
template <class Enum>
std::string case_name(Enum value) {
    std::string name(json::word_of(value));
    name[0] += 'A' - 'a';
    return name;
}

} // namespace velith::sftp
