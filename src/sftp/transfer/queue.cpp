/*
 * Applies requests about uploads and downloads to one shared state, from which two worker threads
 * take their jobs. Pausing, resuming, cancelling, resolving and retrying go through change_job,
 * which checks the job's status and its stop token under the lock before it lets the change
 * happen. Stopping a run is only a request here: the job keeps its slot and token until the run
 * has ended, so shut_down and the function from cancelled_uploads_of wait on the slots.
 * Half-written copies are removed after a cancel, a clearing or the shutdown, with the file
 * operations themselves done outside the lock.
 */
#include "sftp/transfer/queue.h"

#include "utils/log.h"

#include <set>
#include <unistd.h>
#include <unordered_set>

namespace velith::sftp {

using enum JobStatus;

namespace {

// Removes the halves that lie hidden beside old files of this computer, once no job can go on with them.
void remove_left_halves(const SharedQueueState& queue) {
    // The paths are taken out of the state under the lock and unlinked after it, so a slow disk
    // doesn't hold up the queue.
    std::vector<std::string> left;
    {
        const auto state = queue->lock();
        std::set<End> wanted;
        // A job of any status keeps its half, since a failed or cancelled one may be retried.
        // After the shutdown the set stays empty, so no half is kept for a job.
        if (!state->is_shut_down)
            for (const auto& [id, job] : state->jobs)
                wanted.insert(destination_of(job.record));
        left = state->halves.take_hidden(wanted);
    }
    for (const auto& path : left)
        ::unlink(path.c_str());
}

} // namespace

TransferQueue::TransferQueue(shell::App app, ClientOfSession client_of, StallLimit stall_limit)
    : client_of_(std::move(client_of)), wait_at_hang_up_(stall_limit.at_hang_up),
      state_(
          std::make_shared<Watched<QueueState>>(Rank::transfer_queue, std::move(app), *stall_limit.clock)) {
    // The threads use client_of_ and state_. workers_ is declared after both, so it is destroyed
    // before them.
    for (auto& worker : workers_)
        worker = tasks::Task([this, stall_limit](const std::stop_token& stop) {
            work_on_jobs(state_, client_of_, stall_limit, stop);
        });
}

std::string TransferQueue::enqueue(TransferJob job, std::shared_ptr<SftpClient> sftp) {
    // Copied first, because the job is moved into the state before its id is returned.
    auto job_id = job.jobId;
    log::info("[SFTP Queue] Job {} enqueued", job_id);
    state_->lock()->add(std::move(job), std::move(sftp));
    state_->notify();
    return job_id;
}

void TransferQueue::enqueue_batch(const TransferBatch& batch, std::vector<TransferJob> jobs,
                                  const std::shared_ptr<SftpClient>& sftp) {
    log::info("[SFTP Queue] Batch {} registered", batch.batchId);
    for (const auto& job : jobs)
        log::info("[SFTP Queue] Job {} enqueued", job.jobId);
    const auto state = state_->lock();
    state->batches.push_back(batch);
    for (auto& job : jobs)
        state->add(std::move(job), sftp);
    state_->notify();
}

std::vector<TransferJob> TransferQueue::list_jobs(const std::string& session_id) {
    // Pages ask several times a second, so the jobs of other sessions aren't copied.
    std::vector<TransferJob> jobs;
    const auto state = state_->lock();
    // job_order is sorted by place, so the jobs come in the order in which they were added; the
    // map of jobs has no order.
    for (const auto& [place, job] : state->job_order)
        if (job->record.sessionId == session_id)
            jobs.push_back(job->record);
    return jobs;
}

std::vector<TransferJob> TransferQueue::list_all_jobs() {
    std::vector<TransferJob> jobs;
    const auto state = state_->lock();
    for (const auto& [place, job] : state->job_order)
        jobs.push_back(job->record);
    return jobs;
}

std::vector<TransferBatch> TransferQueue::list_batches(const std::string& session_id) {
    // The lock lasts for this statement only, and the filtering works on the copy.
    auto batches = state_->lock()->batches;
    std::erase_if(batches, [&](const TransferBatch& batch) { return batch.sessionId != session_id; });
    return batches;
}

std::optional<JobConflictPayload> TransferQueue::get_job_conflict(const std::string& job_id) {
    const auto state = state_->lock();
    const auto found = state->pending_conflicts.find(job_id);
    if (found == state->pending_conflicts.end())
        return std::nullopt;
    return found->second;
}

void TransferQueue::clear_finished_jobs(const std::string& session_id) {
    auto state = state_->lock();
    const auto goes = [&](const StoredJob& job) {
        return job.record.sessionId == session_id && is_finished(job.record.status);
    };
    // The pointers in job_order lead into the map of jobs, so they must go first: after the next
    // line, goes() would read destroyed jobs.
    std::erase_if(state->job_order, [&](const auto& entry) { return goes(*entry.second); });
    const auto jobs = std::erase_if(state->jobs, [&](const auto& entry) { return goes(entry.second); });
    // Gives up the names reserved for jobs that no longer exist, which is why it follows the
    // removal of the jobs.
    std::erase_if(state->given_names, [&](const auto& entry) { return !state->find(entry.second); });

    // These views point into the ids of the remaining jobs, which stay put while the lock is held.
    std::unordered_set<std::string_view> with_jobs;
    for (const auto& [id, job] : state->jobs)
        if (job.record.parentBatchId)
            with_jobs.insert(*job.record.parentBatchId);
    // If two of a batch's three jobs are completed and one is paused, the two jobs go, but the
    // batch stays for the third.
    const auto batches = std::erase_if(state->batches, [&](const TransferBatch& batch) {
        return batch.sessionId == session_id && (batch.totalFiles == 0 || !with_jobs.contains(batch.batchId));
    });
    log::info("[SFTP Queue] Cleared {} finished jobs and {} finished batches for session {}", jobs, batches,
              session_id);
    // remove_left_halves() takes the same lock itself.
    state.unlock();
    remove_left_halves(state_);
}

// Runs the change under the lock, so the status can't move between check and change. A status that
// isn't allowed is logged and still gives success; an unknown id and a run that can't be stopped
// give errors.
Result<void, AppError> TransferQueue::change_job(const std::string& job_id, std::string_view action,
                                                 std::initializer_list<JobStatus> allowed,
                                                 const std::function<void(QueueState&, StoredJob&)>& change) {
    const auto state = state_->lock();
    auto* job = state->find(job_id);
    if (!job)
        return Fail(AppError::NotFound("Job not found: " + job_id));
    const auto status = job->record.status;
    // A job that isn't running usually has no token, but one just paused keeps its token until its
    // run has ended. A token without a possible stop marks the stretch in which the old file
    // itself is written.
    const auto token = state->cancel_tokens.find(job_id);
    if (std::ranges::find(allowed, status) == allowed.end())
        log::warn("[SFTP Queue] Cannot {} job {} with status {}", action, job_id, case_name(status));
    else if (token != state->cancel_tokens.end() && !token->second.stop_possible())
        return Fail(AppError::InvalidInput(
            "The old file itself is being written. If that stopped half-way, the file would be damaged."));
    else
        change(*state, *job);
    state_->notify();
    return {};
}

Result<void, AppError> TransferQueue::pause_job(const std::string& job_id) {
    return change_job(job_id, "pause", {Queued, Running}, [&](QueueState& state, StoredJob& job) {
        // For a queued job there is no run to stop, so this does nothing and only the status
        // changes.
        state.fire_token(job_id);
        state.set_job_status(job, Paused);
    });
}

Result<void, AppError> TransferQueue::resume_job(const std::string& job_id) {
    return change_job(job_id, "resume", {Paused, Conflict}, [&](QueueState& state, StoredJob& job) {
        if (job.record.status == Conflict) {
            // Has to precede set_job_status(), which erases the question from which the agreed
            // file's size and date are read.
            state.agree_to_overwrite(job);
            log::info("[SFTP Queue] Conflict resumed for job {} with Overwrite policy", job_id);
        }
        state.set_job_status(job, Queued);
    });
}

Result<void, AppError> TransferQueue::cancel_job(const std::string& job_id) {
    std::optional<StoredJob> asked;
    const auto cancel = [&](QueueState& state, StoredJob& job) {
        state.fire_token(job_id);
        if (job.record.status == Conflict)
            asked = job;
        // A running job becomes "cancelled" only when its partial file is removed.
        if (job.record.status != Running)
            state.set_job_status(job, Cancelled);
    };
    // On an error this returns at once, and the waiting copy stays.
    TRY(change_job(job_id, "cancel", {Queued, Running, Paused, Conflict}, cancel));
    if (asked)
        remove_waiting_copy(*asked);
    return {};
}

// Removes the copy that has waited beside an old file of the server for the answer to its job's question.
void TransferQueue::remove_waiting_copy(const StoredJob& job) {
    const auto destination = destination_of(job.record);
    if (!destination.is_remote)
        return;
    // Looked up before the queue is locked. If the session has no client either, the copy stays
    // noted in halves.
    const auto sftp = job.sftp ? job.sftp : client_of_(job.record.sessionId).value_or(nullptr);
    if (!sftp)
        return;
    const auto state = state_->lock();
    const HalfPlace place{sftp->server(), destination};
    const auto* copy = state->halves.find(place);
    // The same file may have been sent twice, and the other job write its copy now.
    const bool is_in_use =
        std::ranges::find(state->transfer_slots, destination, destination_of) != state->transfer_slots.end();
    // If the written path is the destination itself, there is no separate copy, and removing it
    // would delete the destination.
    if (!copy || copy->written_path == destination.path || is_in_use)
        return;
    // The removal is a call to the server, so it runs in a task of its own, which owns all that it
    // uses and doesn't need the queue to live on.
    tasks::spawn([queue = state_, sftp, place, copy = *copy] {
        const auto removed = sftp->remove(copy.written_path);
        // Once removed, or if the server refuses, the copy stays forgotten. Other errors, such as
        // a lost connection, lead to the note below.
        if (removed || removed.error().is_refusal())
            return;
        // The next session's job can go on with it, unless another one has left its own meanwhile.
        const auto state = queue->lock();
        if (!state->halves.find(place))
            state->halves.note(place, copy);
    });
    // The lock has been held since before the task was spawned, so the task can't note the copy
    // again until this is done.
    state->halves.forget(place);
}

Result<void, AppError> TransferQueue::resolve_conflict(const std::string& job_id, ConflictPolicy policy) {
    return change_job(job_id, "resolve conflict for", {Conflict}, [&](QueueState& state, StoredJob& job) {
        job.record.conflictPolicy = policy;
        // The other policies are only stored for the next run; overwriting also records which file
        // the answer was about.
        if (policy == ConflictPolicy::Overwrite)
            state.agree_to_overwrite(job);
        state.set_job_status(job, Queued);
        log::info("[SFTP Queue] Conflict resolved for job {} with policy {}", job_id, case_name(policy));
    });
}

Result<void, AppError> TransferQueue::retry_job(const std::string& job_id) {
    // A token still here means that the earlier run hasn't ended. A second run would write the
    // same destination while the first cleans up.
    if (state_->lock()->cancel_tokens.contains(job_id))
        return Fail(AppError::InvalidInput(fmt::format("Job {} is still running; cannot retry yet", job_id)));
    return change_job(job_id, "retry", {Failed, Cancelled}, [](QueueState& state, StoredJob& job) {
        job.record.transferredBytes = 0;
        state.set_job_status(job, Queued);
    });
}

void TransferQueue::cancel_running_jobs() {
    const auto state = state_->lock();
    // Tells work begun before this call from work begun after it, by comparing the count.
    ++state->owner_changes;
    state->look_ahead.drop_all();
    for (auto& [job_id, token] : state->cancel_tokens)
        token.request_stop();
}

void TransferQueue::shut_down() {
    // Set before the cancelling, so that no worker starts a new job in a slot that this frees.
    state_->lock()->is_shut_down = true;
    cancel_running_jobs();
    auto state = state_->lock();
    // Gives up at the deadline even if slots are still taken.
    state_->wait(state, {}, std::chrono::steady_clock::now() + wait_at_hang_up_,
                 [](const QueueState& state) { return state.transfer_slots.empty(); });
    state.unlock();
    remove_left_halves(state_);
}

std::function<void()> TransferQueue::cancelled_uploads_of(const std::string& session_id) const {
    state_->lock()->look_ahead.drop_session(session_id);
    // Counts only uploads of this session that were asked to stop or can't be stopped. With one
    // cancelled and one still running normally, it waits for the first alone. Each slot must have
    // a token, or at() throws.
    const auto have_ended = [session_id](const QueueState& state) {
        return std::ranges::none_of(state.transfer_slots, [&](const TransferJob& job) {
            const auto& token = state.cancel_tokens.at(job.jobId);
            return job.sessionId == session_id && job.direction == SftpTransferDirection::Upload &&
                   (token.stop_requested() || !token.stop_possible());
        });
    };
    // Holds the shared state, the limit and the session's id, but not the queue object.
    return [queue = state_, limit = wait_at_hang_up_, have_ended] {
        auto state = queue->lock();
        queue->wait(state, {}, std::chrono::steady_clock::now() + limit, have_ended);
    };
}

} // namespace velith::sftp
