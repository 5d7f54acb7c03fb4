#include "sftp/transfer/worker.h"

#include "sftp/client/patience.h"
#include "sftp/files/failure.h"
#include "sftp/transfer/conflict_check.h"
#include "sftp/transfer/download.h"
#include "sftp/transfer/earlier_half.h"
#include "sftp/transfer/failures.h"
#include "sftp/transfer/folder_jobs.h"
#include "sftp/transfer/upload.h"
#include "utils/log.h"

namespace velith::sftp {

namespace {

const TransferJob* next_job(const QueueState& state) {
    return state.is_shut_down ? nullptr : state.scheduler.next(state.transfer_slots);
}

// What a thread uploads with. As root, files that go into one folder after the other share it, so that each
// folder is opened only once.
struct Uploader {
    std::weak_ptr<SftpClient> session_client;
    std::shared_ptr<SftpClient> client;

    const std::shared_ptr<SftpClient>& client_for(const std::shared_ptr<SftpClient>& session) {
        if (!client || session_client.lock() != session)
            *this = {session, session->for_one_work()};
        return client;
    }
};

// Waits for the next job and starts it. Null when it isn't started after all.
std::shared_ptr<JobRun> start_next(const SharedQueueState& queue, const ClientOfSession& client_of,
                                   const Clock& clock, const std::stop_source& cancel,
                                   const std::stop_token& stop, Uploader& uploader) {
    auto state = queue->lock();
    if (!next_job(*state)) {
        state.unlock();
        uploader = {}; // else a file server of root's would run on until the next upload
        state = queue->lock();
    }
    if (!queue->wait(state, stop, {}, next_job))
        return nullptr;
    const auto session_id = next_job(*state)->sessionId;
    const auto owner_changes = state->owner_changes;
    state.unlock();
    auto client = client_of(session_id);

    // While the queue was unlocked, the other thread may have taken the job. Or the account has changed,
    // which cancels only the jobs that run already.
    state = queue->lock();
    const auto* next = next_job(*state);
    if (!next || next->sessionId != session_id || state->owner_changes != owner_changes)
        return nullptr;
    auto& job = *state->find(next->jobId);
    queue->notify(); // without this job in the queue, another session's job may be next
    if (!client) {
        state->set_job_status(job, JobStatus::Failed, "SFTP session no longer exists");
        return nullptr;
    }
    if (job.sftp)
        client = job.sftp;
    auto asked_ahead = state->look_ahead.take(job.record);
    state->set_job_status(job, JobStatus::Running);
    state->transfer_slots.push_back(job.record);
    state->look_ahead.ask_for_next(session_id, *client, state->scheduler.waiting(session_id),
                                   state->transfer_slots);
    state->cancel_tokens.emplace(job.record.jobId, cancel);
    return std::shared_ptr<JobRun>(new JobRun{.job = job.record,
                                              .owns_destination = job.owns_destination,
                                              .expected = std::exchange(job.expected, std::nullopt),
                                              .sftp = *client,
                                              .session_client = *client,
                                              .asked_ahead = std::move(asked_ahead),
                                              .queue = queue,
                                              .new_files_note = state->new_files_note,
                                              .app = state->app,
                                              .activity = TransferActivity(clock),
                                              .cancel = cancel.get_token()});
}

Ending ending_of(const std::string& job_id, const AppError& error) {
    if (is_cancelled_error(error))
        return JobStatus::Cancelled;
    if (is_timed_out(error))
        log::warn("[SFTP Queue] Job {} stalled; freeing its slot", job_id);
    return error;
}

Ending check_and_execute(JobRun& run, int tries_left = 100) {
    const auto& job_id = run.job.jobId;
    const auto found = conflict_preflight(run);
    if (!found) {
        if (found.error().status == JobStatus::Failed)
            log::warn("[SFTP Queue] Job {} failed during preflight", job_id);
        if (found.error().status == JobStatus::Completed)
            log::info("[SFTP Queue] Job {} skipped (conflict policy)", job_id);
        return found.error();
    }
    const auto& old = *found;
    if (run.on_found && !run.stalled.stop_requested() && (old || !old.error().unanswered))
        run.on_found(old ? std::optional(old->stamp()) : std::nullopt);
    const bool is_upload = run.job.direction == SftpTransferDirection::Upload;
    const auto executed = run.source.kind == FileStatus::Kind::folder ? queue_folder(run)
                          : is_upload                                 ? execute_job_upload(run, old)
                                                                      : execute_job_download(run, old);
    // Somebody has made a file since the destination was found to be free, or changed the one that was there,
    // so check again. For a save of another program the page does that.
    const auto* io = executed ? nullptr : executed.error().as<IoError>();
    const bool is_made = io && io->code == EEXIST;
    const bool is_changed = !executed && is_changed_by_somebody(executed.error()) && !run.is_save;
    if ((is_made || is_changed) && !run.owns_destination && tries_left > 0) {
        run.report_progress(0); // if the file there is now left as it is, nothing has been copied
        // What changes again by the end of the next try may be a log that grows all the time.
        return check_and_execute(run, is_changed ? 0 : tries_left - 1);
    }
    if (is_changed) // and nobody is asked about it, so no copy has to wait for the answer
        drop_half(run);
    return executed ? Ending() : ending_of(job_id, executed.error());
}

bool has_left_half(QueueState& state, const std::string& job_id) {
    const auto* job = state.find(job_id);
    return job && job->owns_destination;
}

// Whether another session's job would start if this one ended.
bool is_in_the_way(const QueueState& state, const TransferJob& job) {
    const auto* next = state.scheduler.next(state.transfer_slots);
    return next && next->sessionId != job.sessionId;
}

Ending run_watched(const std::shared_ptr<JobRun>& run, const std::string& job_id,
                   std::chrono::seconds limit) {
    const auto ending = std::make_shared<Ending>();
    const auto work = [run, ending, limit](std::stop_token stalled) {
        run->stalled = std::move(stalled);
        // A gap in the network is no stall. A cancelled job doesn't wait for its end, nor does one whose slot
        // another session's job waits for: its server may be gone.
        const Patience patience([run = run.get(), limit] {
            const bool is_long = run->activity.excuse() >= limit;
            return !run->cancel.stop_requested() &&
                   !(is_long && is_in_the_way(*run->queue->lock(), run->job));
        });
        *ending = check_and_execute(*run);
    };
    const bool has_ended = with_stall_watchdog(limit, run->activity, work);
    if (has_ended)
        return *ending;
    return ending_of(job_id, IoError{ETIMEDOUT, fmt::format("Transfer stalled: no progress for {} seconds",
                                                            limit.count())});
}

void record(QueueState& state, const std::string& job_id, Ending ending, const std::optional<Stamp>& agreed) {
    // The user isn't asked about a conflict of a job that they have just stopped.
    if (ending.question && state.cancel_tokens.at(job_id).stop_requested())
        ending = JobStatus::Cancelled;
    state.cancel_tokens.erase(job_id);
    std::erase_if(state.transfer_slots, [&](const TransferJob& job) { return job.jobId == job_id; });

    auto* job = state.find(job_id);
    if (!job || is_finished(job->record.status))
        return;
    // The next run may come much later, when somebody has saved a newer file there.
    if (!ending.question && !job->owns_destination)
        job->expected = agreed;
    // A pause has cancelled this run, so the job keeps its status: it is paused, or already resumed. A run
    // that had ended before the pause still records its result.
    if (job->record.status != JobStatus::Running && ending.status == JobStatus::Cancelled)
        return;
    if (ending.question)
        state.set_pending_conflict(*job, std::move(*ending.question));
    else
        state.set_job_status(*job, ending.status, std::move(ending.message));
}

void end_note_of_new_files(const SharedQueueState& queue) {
    auto state = queue->lock();
    if (!state->transfer_slots.empty() || next_job(*state))
        return;
    const auto last_empty = state->halves.last_empty();
    const auto note = state->new_files_note;
    state.unlock(); // the disk may be slow. If a job starts right now, its next file is noted again
    note.end(last_empty);
}

} // namespace

void work_on_jobs(const SharedQueueState& queue, const ClientOfSession& client_of, StallLimit stall_limit,
                  const std::stop_token& stop) {
    for (Uploader uploader; !stop.stop_requested();) {
        std::stop_source cancel;
        const auto run = start_next(queue, client_of, *stall_limit.clock, cancel, stop, uploader);
        if (!run) {
            end_note_of_new_files(queue); // the last jobs may have failed for want of their session
            continue;
        }
        const std::stop_callback leave_no_half_file(stop, [&] { cancel.request_stop(); });
        const auto job_id = run->job.jobId;
        const auto on_upload = queue->lock()->on_upload;
        const bool is_upload = run->job.direction == SftpTransferDirection::Upload;
        const auto save = is_upload && on_upload ? on_upload(run->job) : std::nullopt;
        run->is_save = save.has_value();
        if (save)
            run->expected = save->replaces;
        if (save && !save->replaces)
            run->on_found = save->found;
        const auto agreed = run->expected;
        if (is_upload)
            run->sftp = uploader.client_for(run->session_client);
        else
            uploader = {};
        auto ending = run_watched(run, job_id, stall_limit.time);
        // Its folder may have been deleted and made again, and the next file needs the new one.
        if (ending.status == JobStatus::Failed)
            uploader = {};
        if (save && ending.status == JobStatus::Completed)
            save->ended(run->uploaded);
        else if (save && has_left_half(*queue->lock(), job_id))
            save->ended({});
        record(*queue->lock(), job_id, std::move(ending), agreed);
        end_note_of_new_files(queue);
        queue->notify();
        log::info("[SFTP Queue] Worker for job {} finished", job_id);
    }
}

} // namespace velith::sftp
