/*
 * Chooses which waiting job starts next, from jobs grouped by session and sorted by place. It
 * keeps pointers to the jobs, not copies, and next() only picks: the caller withdraws the job.
 */
#include "sftp/transfer/scheduler.h"

#include <algorithm>

namespace velith::sftp {

namespace {

bool is_held_back(const TransferJob& job, std::span<const TransferJob> running) {
    return std::ranges::find(running, destination_of(job), destination_of) != running.end();
}

bool runs_a_job(const std::string& session_id, std::span<const TransferJob> running) {
    return std::ranges::find(running, session_id, &TransferJob::sessionId) != running.end();
}

} // namespace

End source_of(const TransferJob& job) {
    if (job.direction == SftpTransferDirection::Upload)
        return {false, job.localPath};
    return {true, job.remotePath};
}

End destination_of(const TransferJob& job) {
    if (job.direction == SftpTransferDirection::Upload)
        return {true, job.remotePath};
    return {false, job.localPath};
}

void Scheduler::add(std::uint64_t place, const TransferJob& job) {
    by_session_[job.sessionId].emplace(place, &job);
}

void Scheduler::withdraw(std::uint64_t place, const TransferJob& job) {
    // An unknown session gets an empty entry here, which is erased again below.
    auto& waiting = by_session_[job.sessionId];
    waiting.erase(place);
    if (waiting.empty())
        by_session_.erase(job.sessionId);
}

// Takes each session's first job whose destination is free, then the earliest whose session runs
// nothing. If session A runs a job and waits with place 2 while B waits with place 5, B's starts.
// Without B, A's does, as the only candidate.
const TransferJob* Scheduler::next(std::span<const TransferJob> running) const {
    Waiting firsts;
    for (const auto& [session_id, waiting] : by_session_) {
        const auto first = std::ranges::find_if(
            waiting, [&](const auto& entry) { return !is_held_back(*entry.second, running); });
        if (first != waiting.end())
            firsts.insert(*first);
    }
    for (const auto& [place, job] : firsts)
        if (firsts.size() == 1 || !runs_a_job(job->sessionId, running))
            return job;
    return nullptr;
}

const Scheduler::Waiting& Scheduler::waiting(const std::string& session_id) const {
    // Static, because a reference is returned.
    static const Waiting none;
    const auto found = by_session_.find(session_id);
    return found == by_session_.end() ? none : found->second;
}

} // namespace velith::sftp
