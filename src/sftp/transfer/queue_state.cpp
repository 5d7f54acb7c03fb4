/*
 * Keeps the parts of the queue's state in step when a job is added, changes its status or meets a
 * conflict. A job is in the scheduler just while it is queued, and its question is pending just
 * while its status is Conflict, because set_job_status updates both along with the status. The
 * functions take no lock themselves, so the caller must hold it.
 */
#include "sftp/transfer/queue_state.h"

#include "utils/tasks.h"

namespace velith::sftp {

StoredJob* QueueState::find(const std::string& job_id) {
    const auto found = jobs.find(job_id);
    return found == jobs.end() ? nullptr : &found->second;
}

void QueueState::add(TransferJob job, std::shared_ptr<SftpClient> sftp) {
    auto& stored = jobs[job.jobId];
    if (is_finished(job.status)) // it stands for something unread, which may be tried again as another user
        sftp = nullptr;
    stored = {.record = std::move(job), .place = next_place++, .sftp = std::move(sftp)};
    // The map of jobs keeps its elements at their addresses when it grows, so this pointer and the
    // scheduler's stay valid until the job is erased. The new place is the highest, hence the
    // hint.
    job_order.emplace_hint(job_order.end(), stored.place, &stored);
    if (stored.record.status == JobStatus::Queued)
        scheduler.add(stored.place, stored.record);
}

void QueueState::set_job_status(StoredJob& job, JobStatus status, std::optional<std::string> message) {
    auto& record = job.record;
    if (record.status == JobStatus::Queued) {
        scheduler.withdraw(job.place, record);
        look_ahead.drop(record);
    }
    if (record.status == JobStatus::Conflict)
        pending_conflicts.erase(record.jobId);
    // The end of a file server is waited for, which nobody may do under the queue's lock.
    if (is_finished(status) && job.sftp.use_count() == 1)
        tasks::spawn([last = std::move(job.sftp)] {});
    if (is_finished(status))
        job.sftp.reset();
    record.status = status;
    record.errorMessage = std::move(message);
    if (status == JobStatus::Queued)
        scheduler.add(job.place, record);
    app.emit("sftp-job-status-" + record.jobId, JobStatusPayload{status, record.errorMessage});
}

void QueueState::set_pending_conflict(StoredJob& job, JobConflictPayload conflict) {
    // Comes before the question is stored, since it would erase the question of a job already in
    // conflict.
    set_job_status(job, JobStatus::Conflict);
    app.emit("sftp-job-conflict-" + job.record.jobId, conflict);
    pending_conflicts[job.record.jobId] = std::move(conflict);
}

void QueueState::agree_to_overwrite(StoredJob& job) {
    job.record.conflictPolicy = ConflictPolicy::Overwrite;
    const auto question = pending_conflicts.find(job.record.jobId);
    // A second answer leaves the first stamp as it is, and without a pending question has_agreed
    // isn't set either.
    if (question != pending_conflicts.end() && !std::exchange(job.has_agreed, true))
        job.expected = Stamp{question->second.target.size, question->second.target.modified};
}

void QueueState::fire_token(const std::string& job_id) {
    if (const auto token = cancel_tokens.find(job_id); token != cancel_tokens.end())
        token->second.request_stop();
}

bool is_finished(JobStatus status) {
    return status == JobStatus::Completed || status == JobStatus::Failed || status == JobStatus::Cancelled;
}

} // namespace velith::sftp
