/*
 * Checks which queued transfer may start next, by holding the scheduler against a second, slower
 * statement of the same rule. may_start decides for one job by a walk through all jobs, and
 * allowed applies it to a whole queue. One test pins this reference down with small queues written
 * by hand. The other drives a QueueState through random changes and expects the scheduler to pick
 * the first id that allowed returns, so the table vouches for the reference and the reference for
 * the scheduler.
 */
#include "sftp/transfer/queue_state.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

namespace velith::sftp {

namespace {

using enum JobStatus;

// The session is the id's first letter. Without a file each job has its own.
TransferJob upload(const std::string& id, JobStatus status, const std::string& file = "") {
    // Without a file the id is the remote path: upload("A1", Queued) belongs to session "A" and
    // writes to "A1".
    return {
        .jobId = id, .sessionId = id.substr(0, 1), .remotePath = file.empty() ? id : file, .status = status};
}

// The remote path stays the job's own id, so that downloads can only meet at the local path.
TransferJob download(const std::string& id, JobStatus status, const std::string& file) {
    auto job = upload(id, status);
    job.direction = SftpTransferDirection::Download;
    job.localPath = file;
    return job;
}

// The scheduler's rule for a single job, by a walk through all of them.
bool may_start(const std::string& job_id, const std::map<std::string, TransferJob>& jobs,
               std::span<const std::string> job_order) {
    const auto own = jobs.find(job_id);
    if (own == jobs.end())
        return false;
    std::vector<TransferJob> running;
    for (const auto& [id, job] : jobs)
        if (job.status == JobStatus::Running)
            running.push_back(job);
    // A destination is taken while a running job writes there, whatever its session: in "one local
    // file", B1 waits for A1.
    const auto is_held_back = [&](const TransferJob& job) {
        return std::ranges::count(running, destination_of(job), destination_of) > 0;
    };
    if (is_held_back(own->second))
        return false;

    const auto& session_id = own->second.sessionId;
    // A held-back job doesn't count as waiting, so it blocks nobody behind it. With A1 running on
    // x, A2 queued on x and A3 queued, A3 may start.
    const auto waits = [&](const TransferJob& job) {
        return job.status == JobStatus::Queued && !is_held_back(job);
    };
    // Order only decides within a session. Jobs of others are passed over, which is why A1 and B1
    // can both be allowed.
    for (const auto& id : job_order) {
        if (id == job_id)
            break;
        const auto earlier = jobs.find(id);
        if (earlier != jobs.end() && earlier->second.sessionId == session_id && waits(earlier->second))
            return false;
    }
    // A session that already runs something gives way while another has a job that could start.
    // With A1 running and A2 and B1 queued only B1 passes; without B1, A2 does.
    const bool others_wait = std::ranges::any_of(
        jobs, [&](const auto& entry) { return entry.second.sessionId != session_id && waits(entry.second); });
    return !others_wait || std::ranges::count(running, session_id, &TransferJob::sessionId) == 0;
}

// The ids of all queued jobs that the rule lets start, in their order.
std::vector<std::string> allowed(const std::vector<TransferJob>& queue) {
    std::map<std::string, TransferJob> jobs;
    std::vector<std::string> order;
    for (const auto& job : queue) {
        jobs[job.jobId] = job;
        order.push_back(job.jobId);
    }
    // Ids are erased from a copy, because may_start reads the whole order meanwhile.
    auto ids = order;
    std::erase_if(ids,
                  [&](const auto& id) { return jobs[id].status != Queued || !may_start(id, jobs, order); });
    return ids;
}

} // namespace

TEST(MayStart, FollowsItsRule) {
    const struct {
        const char* name;
        std::vector<TransferJob> queue;
        std::vector<std::string> allowed;
    } cases[] = {
        {"in order", {upload("A1", Queued), upload("A2", Queued)}, {"A1"}},
        {"alone it fills both slots", {upload("A1", Running), upload("A2", Queued)}, {"A2"}},
        {"another session first",
         {upload("A1", Running), upload("A2", Queued), upload("B1", Queued)},
         {"B1"}},
        {"either of two that run nothing", {upload("A1", Queued), upload("B1", Queued)}, {"A1", "B1"}},
        {"another that only runs",
         {upload("B1", Running), upload("A1", Running), upload("A2", Queued)},
         {"A2"}},
        {"paused and asking ones hold nobody back",
         {upload("A1", Paused), upload("A2", Conflict), upload("B1", Paused), upload("A3", Running),
          upload("A4", Queued)},
         {"A4"}},
        {"one remote file",
         {upload("A1", Running, "x"), upload("A2", Queued, "x"), upload("A3", Queued)},
         {"A3"}},
        {"the same path in another session", {upload("A1", Running, "x"), upload("B1", Queued, "x")}, {}},
        {"the same path on the other side",
         {upload("A1", Running, "x"), download("A2", Queued, "x")},
         {"A2"}},
        {"one local file",
         {download("A1", Running, "x"), download("B1", Queued, "x"), upload("A2", Queued)},
         {"A2"}},
    };

    for (const auto& each : cases)
        EXPECT_EQ(allowed(each.queue), each.allowed) << each.name;
    EXPECT_FALSE(may_start("A1", {}, {}));
}

TEST(Scheduler, StartsWhatTheRuleStartsInRandomQueues) {
    std::size_t starts = 0;
    // The seed in a failure's message is enough to draw the same numbers again.
    for (unsigned seed = 0; seed < 150; ++seed) {
        std::mt19937 random(seed);
        QueueState state(shell::App::without_windows(), system_time());
        const auto jobs = [&](std::optional<JobStatus> status = {}) {
            std::vector<TransferJob> found;
            for (const auto& [place, job] : state.job_order)
                if (!status || job->record.status == status)
                    found.push_back(job->record);
            return found;
        };
        const auto change_one = [&](JobStatus from, JobStatus to) {
            if (const auto found = jobs(from); !found.empty())
                state.set_job_status(*state.find(found[random() % found.size()].jobId), to);
        };
        for (int step = 0; step < 80; ++step) {
            // seed % 3 sets the number of sessions: seed 4 draws from A and B. The step keeps the
            // ids unique within a run.
            const auto id = char('A' + random() % (1 + seed % 3)) + std::to_string(step);
            // With only four names, jobs often meet at one destination.
            const auto file = std::to_string(random() % 4);
            switch (random() % 9) {
            case 0:
            case 1: state.add(upload(id, Queued, file)); break;
            case 2: state.add(download(id, Queued, file)); break;
            case 3: change_one(Running, Completed); break;
            case 4: change_one(Running, random() % 2 ? Conflict : Paused); break;
            case 5: change_one(Queued, Paused); break;
            case 6: change_one(Paused, Queued); break;
            case 7: change_one(Conflict, Queued); break;
            case 8: change_one(Queued, Cancelled); break;
            }
            // At most two run at once. The extra draw leaves a slot free now and then, so that the
            // queue also changes while fewer run.
            while (jobs(Running).size() < 2 && random() % 4 != 0) {
                const auto expected = allowed(jobs());
                const auto* next = state.scheduler.next(jobs(Running));
                // The scheduler names one job and the rule a list in queue order, so the first of
                // the list must be that job, and an empty list must go with a null pointer.
                ASSERT_EQ(next ? next->jobId : "", expected.empty() ? "" : expected[0]) << "seed " << seed;
                if (!next)
                    break;
                state.set_job_status(*state.find(next->jobId), Running);
                ++starts;
            }
        }
    }
    // Without enough starts the comparisons above would prove little.
    EXPECT_GT(starts, 1000);
}

} // namespace velith::sftp
