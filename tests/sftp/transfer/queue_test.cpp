/*
 * Checks how the transfer queue shares its two slots between sessions and files, and how pausing,
 * cancelling, clearing, stalling and closing a session meet with running jobs. Jobs are stopped at
 * a known point in two ways: a server holds back the first request about a path, or a transfer
 * stands midway until go_on_ is set. While they stand there a test acts on the queue, then lets
 * them go and compares statuses, heard events and files. The order matters throughout: a hold is
 * set before its job starts, and an action comes only once the job is known to have arrived.
 */
#include "transfers.h"

namespace velith::sftp {

namespace {

// Adds a second session with its own server, so that tests can see jobs of different sessions
// compete. Both servers work on the same folder there_, which is why file names must differ
// between sessions.
class Queue : public Transfers {
  protected:
    // An upload that stands at its first request until it is released.
    void start_held(const std::string& id, const std::string& session_id = "s") {
        put(here_ / id, id);
        // Set before the job starts, or its first request could slip through.
        server_of(session_id).hold(there_ / id);
        start(job(id, Upload, id, {}, session_id));
    }

    void await_start(const std::string& id) { server_of(stored(id).sessionId).await_held(there_ / id); }

    void finish(const std::string& id) {
        server_of(stored(id).sessionId).release(there_ / id);
        EXPECT_EQ(outcome(id), "completed");
    }

    void fill_both_slots() {
        for (const auto id : {"A1", "A2"}) {
            start_held(id);
            // Waits for the job to reach the server, so that both slots are really taken when this
            // returns and whatever is queued next has to wait.
            await_start(id);
        }
    }

    HoldingServer& server_of(const std::string& session_id) { return session_id == "s" ? server_ : other_; }

    Queue() { open_session("other", other_.client()); }

    HoldingServer other_;
};

std::ptrdiff_t thread_count() {
    // Linux lists one entry here for each thread of the process.
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

} // namespace

TEST_F(Queue, OneSessionFillsBothSlotsUntilAnotherWaits) {
    fill_both_slots();
    start_held("A3");
    start_held("B1", "other");
    // Both later jobs wait, even B1 from a session that has nothing running.
    EXPECT_EQ(started(), (Texts{"A1", "A2"}));
    finish("A1");
    // B1 overtakes A3, which was queued earlier, because A2 still gives session "s" a slot. A3
    // gets the next free one.
    await_start("B1");
    EXPECT_EQ(stored("A3").status, Queued);
    finish("B1");
    await_start("A3");
    EXPECT_EQ(started(), (Texts{"A1", "A2", "B1", "A3"}));
}

TEST_F(Queue, TwentyThousandWaitingJobsAddNoThread) {
    fill_both_slots();
    const auto before = thread_count();
    for (int i = 0; i < 20'000; ++i)
        queue_.enqueue({.jobId = std::to_string(i), .sessionId = "s", .remotePath = std::to_string(i)});
    // Fewer is fine too, as some unrelated thread may have ended meanwhile.
    EXPECT_LE(thread_count(), before);

    start(job("last", Upload, "last"));
    ASSERT_TRUE(sessions_.close_session("s"));
    // The one event is "failed", so a waiting job whose session closes ends without ever having
    // run.
    until([&] { return heard("last") == Texts{"failed"}; });
}

TEST_P(EitherWay, OneFileQueuedTwiceArrivesWhole) {
    const auto content = noise(50'000'000);
    put(from_ / "a", content);
    put(from_ / "b", "small");
    start_and_hold_midway(job("1", way_, "a", ConflictPolicy::Overwrite));
    start(job("2", way_, "a", ConflictPolicy::Overwrite));
    // The third job completes, so a slot was free all the time. The second waits because of its
    // file, not for lack of a slot.
    EXPECT_EQ(run(job("3", way_, "b")), "completed");
    EXPECT_EQ(stored("2").status, Queued);
    go_on_->set();
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_EQ(outcome("2"), "completed");
    // Compared inside EXPECT_TRUE, so that a failure does not print 50 MB.
    EXPECT_TRUE(content_of(to_ / "a") == content);
}

TEST_P(EitherWay, APausedJobStartsAgainFromItsFirstByte) {
    put(from_ / "a", noise(200'000));
    start_and_hold_midway(job("1", way_, "a"));
    ASSERT_TRUE(queue_.pause_job("1"));
    go_on_->set();
    // The run removes its half after the pause, so the file's absence shows that the old run has
    // cleaned up.
    until([&] { return !exists(to_ / "a"); });
    EXPECT_EQ(stored("1").status, Paused);
    ASSERT_TRUE(queue_.resume_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_EQ(heard_statuses("1"), (Texts{"running", "paused", "queued", "running", "completed"}));
    // Both runs report this same progress. A second run that went on from 131,072 bytes would not
    // report it again.
    EXPECT_EQ(std::ranges::count(heard("1"), "131072/200000"), 2);
    EXPECT_TRUE(content_of(to_ / "a") == noise(200'000));
}

TEST_P(EitherWay, WhatTakesThePlaceOfAPausedFileStays) {
    put(from_ / "a", noise(400'000));
    start_and_hold_midway(job("1", way_, "a"));
    ASSERT_TRUE(queue_.pause_job("1"));
    go_on_->set();
    until([&] { return !exists(to_ / "a"); });
    // The paused run has already removed its own half, so a file at this name belongs to someone
    // else and the cancel must leave it.
    put(to_ / "a", "another's");
    ASSERT_TRUE(queue_.cancel_job("1"));
    EXPECT_EQ(content_of(to_ / "a"), "another's");
}

TEST_P(EitherWay, AJobResumedAtOnceWaitsUntilItsOldRunHasRemovedTheHalf) {
    put(from_ / "a", noise(200'000));
    put(from_ / "b", "small");
    start_and_hold_midway(job("1", way_, "a"));
    ASSERT_TRUE(queue_.pause_job("1") && queue_.resume_job("1"));
    // Another job completes in the free slot while the resumed one stays queued. If it started
    // now, its old run could remove the file that the new run is writing.
    EXPECT_EQ(run(job("2", way_, "b")), "completed");
    EXPECT_EQ(stored("1").status, Queued);
    go_on_->set();
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == noise(200'000));
}

TEST_F(Queue, APauseThatMeetsAFinishingRunGetsItsResult) {
    put(here_ / "a", "new");
    put(there_ / "a", "old");
    server_.hold(there_ / "a");
    start(job("1", Upload, "a", ConflictPolicy::Skip));
    server_.await_held(there_ / "a");
    ASSERT_TRUE(queue_.pause_job("1"));
    server_.release(there_ / "a");
    // The run was past stopping when the pause came: with the skip policy it has nothing to copy,
    // so its completion replaces the paused status.
    until([&] { return stored("1").status != Paused; });
    EXPECT_EQ(heard("1"), (Texts{"running", "paused", "completed"}));
}

TEST_F(Queue, EachActionTakesOnlyTheStatusesThatAllowIt) {
    // With both slots taken, a job that is or becomes queued stays queued and can be compared
    // calmly.
    fill_both_slots();
    // From queued, paused, completed, failed, cancelled and conflict; empty where nothing happens.
    const std::pair<std::string, Texts> table[] = {
        {"sftp_pause_job", {"paused", "", "", "", "", ""}},
        {"sftp_resume_job", {"", "queued", "", "", "", "queued"}},
        {"sftp_cancel_job", {"cancelled", "cancelled", "", "", "", "cancelled"}},
        {"sftp_retry_job", {"", "", "", "queued", "queued", ""}},
        {"sftp_resolve_conflict", {"", "", "", "", "", "queued"}},
    };
    for (const auto& [command, results] : table)
        for (std::size_t i = 0;
             const auto status : {Queued, Paused, Completed, Failed, Cancelled, Conflict}) {
            const auto id = command + case_name(status);
            const auto& result = results[i++];
            start({.jobId = id, .sessionId = "s", .status = status});
            // The answer is "null" whether or not anything happened, so just the events and the
            // stored status tell the difference.
            EXPECT_EQ(call(command, {{"jobId", id}, {"policy", "skip"}}), "null");
            EXPECT_EQ(heard(id), result.empty() ? Texts() : Texts{result}) << id;
            EXPECT_EQ(json::word_of(stored(id).status), result.empty() ? json::word_of(status) : result)
                << id;
        }
}

TEST_F(Queue, ClearingTakesTheFinishedOfOneSessionAndTheBatchesTheyLeaveEmpty) {
    const auto add = [&](const std::string& id, const std::string& session_id,
                         std::vector<JobStatus> statuses) {
        std::vector<TransferJob> jobs;
        for (const auto status : statuses)
            jobs.push_back({.jobId = id + case_name(status),
                            .sessionId = session_id,
                            .status = status,
                            .parentBatchId = id});
        queue_.enqueue_batch({.batchId = id, .sessionId = session_id, .totalFiles = jobs.size()}, jobs);
    };
    // Paused and conflict are not finished, so this batch loses one job and stays. The batch
    // without jobs goes as well.
    add("mixed", "s", {Paused, Completed, Conflict});
    add("done", "s", {Completed, Failed, Cancelled});
    add("empty", "s", {});
    add("others", "other", {Completed});
    EXPECT_EQ(call("sftp_clear_finished_jobs", {{"sessionId", "s"}}), "null");

    Texts left;
    // Job ids come first and batch ids after them, which explains the order of the expected list.
    for (const auto& job : queue_.list_all_jobs())
        left.push_back(job.jobId);
    for (const auto session_id : {"s", "other"})
        for (const auto& batch : queue_.list_batches(session_id))
            left.push_back(batch.batchId);
    EXPECT_EQ(left, (Texts{"mixedPaused", "mixedConflict", "othersCompleted", "mixed", "others"}));
}

TEST_F(Queue, AJobThatIsClearedWhileItsRunEndsFreesItsSlotQuietly) {
    fill_both_slots();
    // The server still holds A1's request, so its run goes on although the job is cancelled and
    // then cleared from the queue.
    ASSERT_TRUE(queue_.pause_job("A1") && queue_.cancel_job("A1"));
    queue_.clear_finished_jobs("s");
    start_held("A3");
    server_.release(there_ / "A1");
    await_start("A3");
    // The run ends after its job was cleared, and must free the slot without another event.
    EXPECT_EQ(heard("A1"), (Texts{"running", "paused", "cancelled"}));
}

TEST_F(Queue, JobsWithoutProgressEndAndTheNextStarts) {
    start_held("A1");
    await_start("A1");
    // One that no token reaches, as in a call into a dead network drive.
    put(there_ / "a", noise(200'000));
    start_and_hold_midway(job("A2", Download, "a"));
    start_held("A3");
    // Reaches the limit of one second for both jobs: one waits for the server, the other stands
    // where stopping cannot reach it.
    clock_.move_by(1s);
    for (const auto id : {"A1", "A2"})
        EXPECT_EQ(outcome(id), "failed: IO error: Transfer stalled: no progress for 1 seconds");
    // A3 gets a slot even though A2's call has not returned yet.
    finish("A3");

    // It wakes when the job has long been done again.
    ASSERT_TRUE(queue_.retry_job("A2"));
    // Makes sure that the second run has begun before the call of the first one comes back.
    until([&] { return stored("A2").status == Running; });
    go_on_->set();
    EXPECT_EQ(outcome("A2"), "completed");
    EXPECT_TRUE(content_of(here_ / "a") == noise(200'000));
}

TEST_F(Queue, AChangeOfAccountEndsRunningJobsAndFailsThoseThatWait) {
    put(there_ / "a", noise(900'000));
    start_and_hold_midway(job("running", Download, "a"));
    // It wants the same file as the running job and so waits for it, although a slot is free.
    start(job("waiting", Download, "a"));
    sessions_.close_all_for_owner(1);
    go_on_->set();
    EXPECT_EQ(outcome("running"), "cancelled");
    EXPECT_FALSE(exists(here_ / "a"));
    EXPECT_EQ(outcome("waiting"), "failed: SFTP session no longer exists");
    EXPECT_EQ(heard("waiting"), Texts{"failed"});
}

TEST_F(Queue, AnUploadThatIsCancelledWithItsSessionStillRemovesItsHalf) {
    put(here_ / "closed", noise(900'000));
    put(here_ / "switched", noise(900'000));
    start_and_hold_midway(job("1", Upload, "closed"));
    start_and_hold_midway(job("2", Upload, "switched", {}, "other"));
    // Both halves must exist first, or finding the folder empty later would prove nothing.
    until([&] { return exists(there_ / "closed") && exists(there_ / "switched"); });

    ASSERT_TRUE(queue_.cancel_job("1"));
    // Closed on a thread of its own, so that the test can go on and release the upload even if
    // closing waits for it.
    const std::jthread closing([&] { EXPECT_TRUE(sessions_.close_session("s")); });
    until([&] { return !sessions_.get_session("s"); });
    const auto other = sessions_.get_active_sftp("other").value();
    sessions_.close_all_for_owner(1);
    // The account's sessions are closed, yet the connection still answers, because the held upload
    // needs it to remove its half. Once that is done it has to end, as the last line checks.
    EXPECT_TRUE(other->real_path("/"));

    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_EQ(outcome("2"), "cancelled");
    EXPECT_TRUE(is_empty(there_.path()));
    until([&] { return !other->real_path("/"); });
}

// Above all for the thread sanitizer.
TEST_F(Queue, TransfersListingsPausesAndAHangUpMeet) {
    const auto content = noise(2'000'000);
    const auto client = sessions_.get_active_sftp("s").value();
    for (int i = 0; i < 40; ++i) {
        const auto way = i % 2 ? Upload : Download;
        put(source(way) / std::to_string(i), content);
    }
    std::jthread listing([&](const std::stop_token& stop) {
        // Ends on a stop request, or when the closed session makes read_dir fail.
        while (!stop.stop_requested() && client->read_dir(there_.path()))
            call("sftp_list_jobs", {{"sessionId", "s"}});
    });
    for (int i = 0; i < 40; ++i)
        start(job(std::to_string(i), i % 2 ? Upload : Download, std::to_string(i)));
    std::jthread pausing([&] {
        for (int i = 0; i < 40; i += 3) {
            const auto id = std::to_string(i);
            until([&] { return !heard(id).empty(); });
            EXPECT_TRUE(queue_.pause_job(id) && queue_.resume_job(id));
        }
    });
    // Job 7 is not among the multiples of three that are paused, and its completion makes sure
    // that the hang-up comes amid real transfers.
    EXPECT_EQ(outcome("7"), "completed");
    ASSERT_TRUE(sessions_.close_session("s"));
    // After this no resume can put a job back in the queue, so waiting for all of them to finish
    // can succeed.
    pausing.join();

    until([&] { return std::ranges::all_of(queue_.list_jobs("s"), is_finished, &TransferJob::status); });
    for (const auto& job : queue_.list_jobs("s"))
        EXPECT_TRUE(job.status == Failed || content_of(destination_of(job).path) == content) << job.jobId;
}

} // namespace velith::sftp
