#pragma once

#include "sftp/transfer/scheduler.h"
#include "shell/app.h"
#include "utils/guarded.h"

#include <unordered_map>

namespace velith::sftp {

struct StoredJob {
    TransferJob record;
    std::uint64_t place = 0;
    // It has opened its destination, and neither finished nor removed it: what stands there is its own half.
    bool owns_destination = false;
};

// All that commands and transfer threads share, under one lock: a token is fired, a status set and its event
// queued in one step.
struct QueueState {
    explicit QueueState(shell::App app) : app(std::move(app)) {}

    StoredJob* find(const std::string& job_id);
    void add(TransferJob job);
    // The only way to another status.
    void set_job_status(StoredJob& job, JobStatus status, std::optional<std::string> message = {});
    void set_pending_conflict(StoredJob& job, JobConflictPayload conflict);

    bool has_active_token(const std::string& job_id) const { return cancel_tokens.contains(job_id); }

    void fire_token(const std::string& job_id);

    shell::App app;
    std::unordered_map<std::string, StoredJob> jobs;
    std::map<std::uint64_t, StoredJob*> job_order; // by place
    std::vector<TransferBatch> batches;
    std::map<std::string, JobConflictPayload> pending_conflicts;
    Scheduler scheduler;
    // A job keeps its slot and its token until its run has ended, whatever its status has become: a paused
    // one still removes its file.
    std::vector<TransferJob> transfer_slots;
    std::map<std::string, std::stop_source> cancel_tokens;
    // The free names that jobs were given, with their ids. No file shows them before those jobs get that far.
    std::map<Destination, std::string> given_names;
    std::uint64_t next_place = 0;
    std::uint64_t owner_changes = 0;
};

using SharedQueueState = std::shared_ptr<Watched<QueueState>>;

bool is_finished(JobStatus status);

} // namespace velith::sftp
