/*
 * Runs transfers of single files whose destination is taken, or becomes taken while they run, and
 * checks whose bytes survive, how the job ends and which events were heard. A case writes files
 * into both folders, runs a job with or without a policy, and may then answer its conflict, cancel
 * or retry it before looking at the folders again. Cases on EitherWay go from from_ to to_ in the
 * direction way_; those on Transfers use here_ and there_ and mostly fix the direction themselves.
 * A change midway needs its order: the job is held, the destination is altered, go_on_ is set, and
 * then the outcome is awaited. Where a change must fall between two requests, a ScriptedSftpServer
 * makes it while it handles one of them.
 */
#include "transfers.h"

namespace velith::sftp {

using enum ConflictPolicy;
using support::ScriptedSftpServer;
using support::SftpRequest;

TEST_P(EitherWay, EachPolicyDealsWithAFileThatExists) {
    // The destination is dated 1000 in all cases, so a source_time of 1000 is the tie.
    // OverwriteIfNewer replaces at 1001 and keeps the old file at 1000 and 999. A job that keeps
    // the old file by its policy still ends as completed.
    const struct {
        // Empty for a job without a policy, which has to stop at a conflict just as Ask does.
        std::optional<ConflictPolicy> policy;
        time_t source_time;
        const char* outcome;
        const char* content;
    } cases[] = {
        {Overwrite, 999, "completed", "new"},         {Overwrite, 1000, "completed", "new"},
        {OverwriteIfNewer, 1001, "completed", "new"}, {OverwriteIfNewer, 1000, "completed", "old"},
        {OverwriteIfNewer, 999, "completed", "old"},  {Skip, 1001, "completed", "old"},
        {Rename, 1001, "completed", "old"},           {Ask, 1001, "conflict", "old"},
        {std::nullopt, 1001, "conflict", "old"},
    };

    // Each by itself, and then all at once: while some run, the server is asked about the others.
    for (const bool at_once : {false, true}) {
        std::vector<TransferJob> jobs;
        for (const auto& [policy, source_time, outcome, content] : cases) {
            // jobs.size() is read before the two jobs of this case are added, so the numbers run
            // 0, 2, 4 and so on. The prefix at_once keeps the second round away from the files of
            // the first.
            const auto name = fmt::format("{}-{}", at_once, jobs.size());
            put(from_ / name, "new", source_time);
            put(to_ / name, "old", 1000);
            jobs.push_back(job(name, way_, name, policy));

            // A twin with the same policy but a free destination: no policy may hinder it, so it
            // has to complete with the new bytes.
            const auto free = "free-" + name;
            put(from_ / free, "new");
            jobs.push_back(job(free, way_, free, policy));
        }
        if (at_once)
            queue_.enqueue_batch({}, jobs);
        // jobs holds two entries for a case, the taken name and then the free one, so number must
        // advance in the same order in which they were built.
        for (std::size_t number = 0; const auto& [policy, source_time, wanted, content] : cases) {
            for (const bool is_free : {false, true}) {
                const auto& next = jobs[number++];
                SCOPED_TRACE(next.jobId);
                // The batch is already queued and needs only to be awaited, whereas in the first
                // round the job starts here.
                EXPECT_EQ(at_once ? outcome(next.jobId) : run(next), is_free ? "completed" : wanted);
                // For Rename this looks at the name that was taken, hence the old bytes. Where the
                // new file goes is checked in AFreeNameKeepsTheEnding.
                EXPECT_EQ(content_of(to_ / next.jobId), is_free ? "new" : content);
            }
        }
    }
}

TEST_P(EitherWay, AFileSentOntoItselfKeepsItsBytes) {
    const auto content = noise(700'000);
    put(from_ / "a", content, 1000);
    // Both names now lead to one inode, so a transfer that emptied its destination before reading
    // would destroy its own source.
    create_hard_link(from_ / "a", to_ / "a");
    EXPECT_EQ(run(job("1", way_, "a", Overwrite)), "completed");
    // A comparison inside EXPECT_TRUE keeps a failure from printing both texts of 700000 bytes.
    EXPECT_TRUE(content_of(from_ / "a") == content);

    // Another file is still replaced when nothing but its last byte tells it apart.
    auto other = content;
    other.back() ^= 1;
    // The hard link has to go first, because bytes written through it would land in the source as
    // well.
    remove(to_ / "a");
    put(to_ / "a", other, 1000);
    EXPECT_EQ(run(job("2", way_, "a", Overwrite)), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content);
}

TEST_P(EitherWay, AQuestionWaitsForItsAnswer) {
    put(from_ / "report.txt", "newer", 2000);
    put(to_ / "report.txt", "old", 1000);
    run(job("1", way_, "report.txt"));
    // Without a policy the job stops before any progress, and the new status is told before the
    // question.
    EXPECT_EQ(heard("1"), (Texts{"running", "conflict", "question"}));
    // The sizes 5 and 3 are the lengths of "newer" and "old". Source and target keep their roles
    // in both directions, so for a download the source is the server's file.
    EXPECT_EQ(call("sftp_get_job_conflict", {{"jobId", "1"}}),
              fmt::format(R"({{"jobId":"1","source":{{"name":"report.txt","path":"{}/report.txt","size":5,)"
                          R"("modified":2000}},"target":{{"name":"report.txt","path":"{}/report.txt",)"
                          R"("size":3,"modified":1000}}}})",
                          from_.native(), to_.native()));

    EXPECT_EQ(call("sftp_resolve_conflict", {{"jobId", "1"}, {"policy", "rename"}}), "null");
    EXPECT_EQ(outcome("1"), "completed");
    // With the answer the question is gone, so there is nothing left to show.
    EXPECT_EQ(call("sftp_get_job_conflict", {{"jobId", "1"}}), "null");
    EXPECT_EQ(content_of(to_ / "report (1).txt"), "newer");
    EXPECT_EQ(content_of(to_ / "report.txt"), "old");
    // The stored job takes over the name that was found, so its destination leads to the file that
    // was written and not to the old one.
    EXPECT_EQ(destination_of(stored("1")).path, to_ / "report (1).txt");
}

// An answer holds for the file that the question showed. Here the file of 1000 is asked about, the
// file of 3000 raises a second question with hasChangedAgain set, and the answer to that one holds
// even though the file of 4000 has come meanwhile.
TEST_P(EitherWay, AFileThatChangesWhileItsQuestionIsOpenIsAskedAboutOnceMore) {
    // The command's name serves as job id and file name too, so both ways to answer go through the
    // same steps without sharing a file.
    for (const auto* answer : {"sftp_resolve_conflict", "sftp_resume_job"}) {
        put(from_ / answer, "new", 2000);
        put(to_ / answer, "old", 1000);
        const std::map<std::string, std::string> overwrite{{"jobId", answer}, {"policy", "overwrite"}};
        EXPECT_EQ(run(job(answer, way_, answer)), "conflict");
        EXPECT_FALSE(queue_.get_job_conflict(answer)->hasChangedAgain);
        put(to_ / answer, "somebody's work", 3000);
        EXPECT_EQ(call(answer, overwrite), "null");
        EXPECT_EQ(outcome(answer), "conflict");
        EXPECT_TRUE(queue_.get_job_conflict(answer)->hasChangedAgain);
        EXPECT_EQ(content_of(to_ / answer), "somebody's work");

        // A second change after the second question no longer counts. Otherwise a file that is
        // written all the time could be asked about without end.
        put(to_ / answer, "a log that grows", 4000);
        EXPECT_EQ(call(answer, overwrite), "null");
        EXPECT_EQ(outcome(answer), "completed");
        EXPECT_EQ(content_of(to_ / answer), "new");
    }
}

// The destination is looked at again once the new bytes have arrived, so a change during the
// transfer leads back to a conflict. The finished copy is kept beside the file, and the second
// answer only has to put it in place.
TEST_P(EitherWay, AFileThatChangesWhileItsSuccessorIsOnTheWayIsNotLost) {
    put(from_ / "a", noise(900'000), 2000);
    put(to_ / "a", "old", 1000);
    EXPECT_EQ(run(job("asked", way_, "a")), "conflict");
    // This has to stand before the answer, because the answer sets the job going and it could pass
    // the middle unheld.
    auto arrived = hold_midway("asked");
    ASSERT_TRUE(queue_.resolve_conflict("asked", Overwrite));
    arrived->wait();
    put(to_ / "a", "somebody's work", 3000);
    go_on_->set();
    EXPECT_EQ(outcome("asked"), "conflict");
    EXPECT_EQ(content_of(to_ / "a"), "somebody's work");
    // Counted at the second conflict, when the first pass has sent its bytes. A download sends no
    // write requests, so the later comparison says something only about uploads.
    const auto sent = server_.requests(PacketType::write).size();
    ASSERT_TRUE(queue_.resolve_conflict("asked", Overwrite));
    EXPECT_EQ(outcome("asked"), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == noise(900'000));
    EXPECT_EQ(server_.requests(PacketType::write).size(), sent) << "it was sent twice";
    EXPECT_EQ(entries_in(to_), 1);
}

// An Overwrite that meets a changed file leaves a finished copy waiting beside it. The next answer
// decides about that copy: rename turns it into a second file, and the three others must remove
// it.
TEST_F(Transfers, ACopyThatWaitsForAnAnswerGoesWithEachButOverwrite) {
    for (const std::string answer : {"skip", "overwriteIfNewer", "rename", "cancel"}) {
        SCOPED_TRACE(answer);
        put(here_ / answer, "new", 2000);
        put(there_ / answer, "old", 1000);
        // Somebody saves while the copy is read back.
        ScriptedSftpServer busy([&](SftpRequest& request) -> std::optional<Bytes> {
            if (request.type == PacketType::read)
                put(there_ / answer, "somebody's work", 3000);
            return std::nullopt;
        });
        open_session(answer, busy.client());
        EXPECT_EQ(run(job(answer, Upload, answer, {}, answer)), "conflict");
        ASSERT_TRUE(queue_.resolve_conflict(answer, Overwrite));
        EXPECT_EQ(outcome(answer), "conflict");
        // The colleague's file and the finished copy that waits for the answer.
        EXPECT_EQ(entries_in(there_.path()), 2);

        // The other three are words of ConflictPolicy in JSON, so they are put in quotes and
        // parsed. Cancelling isn't a policy and has its own call.
        if (answer == "cancel")
            ASSERT_TRUE(queue_.cancel_job(answer));
        else
            ASSERT_TRUE(
                queue_.resolve_conflict(answer, json::read<ConflictPolicy>('"' + answer + '"').value()));
        EXPECT_EQ(outcome(answer), answer == "cancel" ? "cancelled" : "completed");
        // The copy may disappear a little after the outcome is told, so this waits instead of
        // looking once.
        until([&] { return entries_in(there_.path()) == (answer == "rename" ? 2 : 1); });
        // For overwriteIfNewer the source of 2000 is compared with the file of 3000 and loses, so
        // that answer keeps the saved work too.
        EXPECT_EQ(content_of(there_ / answer), "somebody's work");
        for (const auto& entry : std::filesystem::directory_iterator(there_.path()))
            remove(entry.path());
    }
}

// Both jobs have the same source and destination, so what the first has half sent could be taken
// for a remnant of the second. The second has sent nothing and waits at its question; cancelling
// it must not lead to a single remove request.
TEST_F(Transfers, WhoeverCancelsTheSecondOfTwoEqualUploadsKeepsTheFirst) {
    put(here_ / "a", noise(900'000));
    put(there_ / "a", "old");
    EXPECT_EQ(run(job("second", Upload, "a")), "conflict");
    start_and_hold_midway(job("first", Upload, "a", Overwrite));
    ASSERT_TRUE(queue_.cancel_job("second"));
    go_on_->set();
    EXPECT_EQ(outcome("first"), "completed");
    EXPECT_TRUE(server_.requests(PacketType::remove).empty());
    EXPECT_TRUE(content_of(there_ / "a") == noise(900'000));
}

// The dates are compared again before the old file is replaced: 2000 wins against 1000 at the
// start and loses against 3000 at the end. The job then ends like one that was skipped from the
// beginning, with its byte count back at 0.
TEST_P(EitherWay, AFileThatBecomesTheNewerOneMeanwhileStays) {
    put(from_ / "a", noise(900'000), 2000);
    put(to_ / "a", "old", 1000);
    start_and_hold_midway(job("1", way_, "a", OverwriteIfNewer));
    put(to_ / "a", "somebody's work", 3000);
    go_on_->set();
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_EQ(content_of(to_ / "a"), "somebody's work");
    EXPECT_EQ(queue_.list_all_jobs().at(0).transferredBytes, 0u) << "it would pass for a copied file";
}

// Before its turn comes, it may wait for an hour behind a large folder.
TEST_F(Transfers, ASaveCanReplaceOnlyTheTextWithWhichItsProgramBegan) {
    // Every upload here but job 4 counts as a save that began with the text "old". The stamp of
    // that text decides whether the server's file may be replaced, and a mismatch fails the job at
    // once instead of asking.
    queue_.on_upload([](const TransferJob& job) -> std::optional<SaveUpload> {
        if (job.jobId == "4")
            return std::nullopt;
        return SaveUpload{Stamp::of(as_bytes("old")), [](auto&) {}};
    });
    put(here_ / "a", "mine");
    const auto upload = [&](const std::string& id) { return run(job(id, Upload, "a")); };
    const std::string refusal =
        "failed: IO error: Failed to replace the old file: somebody has changed it meanwhile";
    put(there_ / "a", "of a colleague", 1000);
    EXPECT_EQ(upload("1"), refusal);
    EXPECT_EQ(content_of(there_ / "a"), "of a colleague");
    // A missing file is told apart from a changed one, and the save must not bring it back either.
    remove(there_ / "a");
    EXPECT_EQ(upload("2"),
              "failed: IO error: Failed to replace the old file: somebody has deleted or moved it meanwhile");
    EXPECT_FALSE(exists(there_ / "a"));
    // What the server doesn't show wasn't deleted.
    ScriptedSftpServer closed([](SftpRequest& request) {
        // With lstat refused, nobody can tell whether the file is there. The job has to name the
        // refused permission and must not speak of a deletion.
        return request.type == PacketType::lstat
                   ? std::optional(request.status(StatusCode::permission_denied))
                   : std::nullopt;
    });
    open_session("closed", closed.client());
    EXPECT_EQ(run(job("closed", Upload, "a", {}, "closed")),
              "failed: IO error: Failed to create remote file: Permission denied");
    put(there_ / "a", "old", 1000);
    EXPECT_EQ(upload("3"), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "mine");

    // Another server's file with the same path was left half sent.
    put(here_ / "a", noise(40'000'000));
    remove(there_ / "a");
    // Job 4 isn't a save and loses its connection, so a half is now known for this path. On the
    // other server the path holds a colleague's text, and the known half must not let job 5
    // replace it.
    start_and_lose_midway(job("4", Upload, "a"));
    ScriptedSftpServer other;
    open_session("other", other.client());
    put(there_ / "a", "of a colleague", 1000);
    ASSERT_EQ(run(job("5", Upload, "a", {}, "other")), refusal);
    EXPECT_EQ(content_of(there_ / "a"), "of a colleague");
}

TEST_P(EitherWay, AFileThatGoesOnChangingIsTriedOnlyOnceMore) {
    put(from_ / "a", noise(900'000), 2000);
    put(to_ / "a", "log", 1000);
    // Its computer's clock is slow, so that it never becomes the newer one.
    const auto growing = app_.listen("sftp-job-progress-1",
                                     [file = to_ / "a"](auto&) { put(file, content_of(file) + ".", 1000); });
    // The file grows with each progress event but keeps the date 1000, so OverwriteIfNewer wants
    // to replace it time and again. After one more try the job has to give up, or it would go on
    // as long as the file grows.
    EXPECT_EQ(run(job("1", way_, "a", OverwriteIfNewer)),
              "failed: IO error: Failed to replace the old file: somebody has changed it meanwhile");
    // Progress comes every 131072 bytes, which makes 7 events for 900000 bytes. Even two whole
    // passes with their statuses stay well below 30.
    EXPECT_LT(heard("1").size(), 30);
    EXPECT_TRUE(content_of(to_ / "a").starts_with("log."));
}

// The answer Overwrite was given for the file of 1000. It stays with the cancelled job, but on a
// retry it must not count for the file of 3000, which nobody has been asked about.
TEST_P(EitherWay, AFileThatChangesBeforeTheNextTryIsAskedAboutToo) {
    put(from_ / "a", noise(900'000), 2000);
    put(to_ / "a", "old", 1000);
    EXPECT_EQ(run(job("1", way_, "a")), "conflict");
    const auto arrived = hold_midway("1");
    ASSERT_TRUE(queue_.resolve_conflict("1", ConflictPolicy::Overwrite));
    arrived->wait();
    ASSERT_TRUE(queue_.cancel_job("1"));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");

    put(to_ / "a", "somebody's work", 3000);
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "conflict");
    EXPECT_EQ(content_of(to_ / "a"), "somebody's work");
    ASSERT_TRUE(queue_.resolve_conflict("1", ConflictPolicy::Overwrite));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == noise(900'000));
}

// The number goes before the last ending and is the first free one, so with (1) and (2) taken the
// report gets (3). Of two endings only the last moves behind it, and a dot at the very beginning
// starts no ending.
TEST_P(EitherWay, AFreeNameKeepsTheEnding) {
    put(to_ / "report (1).txt", "");
    put(to_ / "report (2).txt", "");
    for (const auto [name, free] : {std::pair{"report.txt", "report (3).txt"},
                                    {"archive.tar.gz", "archive.tar (1).gz"},
                                    {".bashrc", ".bashrc (1)"},
                                    {"README", "README (1)"}}) {
        put(from_ / name, "new");
        put(to_ / name, "old");
        EXPECT_EQ(run(job(name, way_, name, Rename)), "completed");
        EXPECT_EQ(content_of(to_ / free), "new") << name;
    }
}

TEST_F(Transfers, AFileThatIsMadeWhileTheServerOpensTheSourceIsNotReplacedUnasked) {
    for (const auto& [name, policy, outcome] :
         {std::tuple("asked", std::optional<ConflictPolicy>(), "conflict"),
          std::tuple("renamed (1)", std::optional(ConflictPolicy::Rename), "completed")}) {
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            // The open comes after the client has found the name free, so the local file has to be
            // created in a way that fails if one is there.
            if (request.type == PacketType::open)
                put(here_ / name, "mine");
            return std::nullopt;
        });
        open_session(name, server.client());
        put(here_ / "renamed", "older");
        // In the second case the source is called renamed, and the script takes the name renamed
        // (1) just after it was chosen. The search has to go on to renamed (2).
        const std::string source = policy ? "renamed" : name;
        put(there_ / source, "theirs");
        EXPECT_EQ(run(job(name, Download, source, policy, name)), outcome);
        EXPECT_EQ(content_of(here_ / name), "mine");
    }
    EXPECT_EQ(content_of(here_ / "renamed (2)"), "theirs");
}

TEST_F(Transfers, AFileThatIsMadeOnTheServerJustBeforeTheUploadIsNotReplacedUnasked) {
    for (const auto& [name, policy, outcome] :
         {std::tuple("asked", std::optional<ConflictPolicy>(), "conflict"),
          std::tuple("renamed (1)", std::optional(ConflictPolicy::Rename), "completed")}) {
        // The colleague's file comes right after the last look at its name.
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            // The script runs before the server itself sees the open, which puts the file between
            // the client's last look and its create. The test with exists keeps a later open from
            // writing the file anew.
            if (request.type == PacketType::open && Path(request.subject()).filename() == name &&
                !exists(there_ / name))
                put(there_ / name, "theirs");
            return std::nullopt;
        });
        open_session(name, server.client());
        put(there_ / "renamed", "older");
        const std::string source = policy ? "renamed" : name;
        put(here_ / source, "mine");
        EXPECT_EQ(run(job(name, Upload, source, policy, name)), outcome);
        EXPECT_EQ(content_of(there_ / name), "theirs");
    }
    EXPECT_EQ(content_of(there_ / "renamed (2)"), "mine");
}

TEST_F(Transfers, ACancelEndsTheSearchForAFreeName) {
    std::atomic<int> names = 0;
    ScriptedSftpServer full([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::stat && request.type != PacketType::lstat)
            return std::nullopt;
        // Cancels from within the tenth look at a name, while the job is searching. The bound of
        // 100 leaves room for looks that are already on their way.
        if (++names == 10)
            (void)queue_.cancel_job("1");
        // Each name that is asked about looks like a regular file, so the search alone would find
        // no end.
        return request.answer(PacketType::attributes, Attributes{.permissions = S_IFREG});
    });
    open_session("full", full.client());
    put(here_ / "a", "");
    EXPECT_EQ(run(job("1", Upload, "a", Rename, "full")), "cancelled");
    EXPECT_LT(names, 100);
}

// Job 1 chooses a (1) and then waits for its source, so no file of that name exists yet. Job 2 has
// to pass it over and take a (2). The failed job 1 keeps its name for a retry, so job 3 gets a
// (3).
TEST_F(Transfers, AFreeNameIsGivenOnceEvenBeforeItsFileIsThere) {
    put(there_ / "a", "first");
    put(there_ / "b", "second");
    put(here_ / "a", "old");
    // The first stands between its check and its open, which fails however often it is tried.
    std::atomic<int> opens = 0;
    ScriptedSftpServer slow([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::open || request.subject() != there_ / "a")
            return std::nullopt;
        // The empty answer leaves the first open waiting until the test sends its failure by hand.
        // Later opens fail at once.
        return ++opens == 1 ? Bytes() : request.status(StatusCode::failure);
    });
    open_session("slow", slow.client());
    start(job("1", Download, "a", Rename, "slow"));
    const auto open = slow.await(PacketType::open);
    auto second = job("2", Download, "b", Rename);
    // Its source is b, but it wants the same local name as job 1, and only so do the two compete.
    second.localPath = here_ / "a";
    EXPECT_EQ(run(second), "completed");

    // It keeps the name for a retry.
    slow.send(open.status(StatusCode::failure));
    until([&] { return stored("1").status == Failed; });
    second.jobId = "3";
    EXPECT_EQ(run(second), "completed");

    EXPECT_EQ(stored("1").localPath, here_ / "a (1)");
    EXPECT_EQ(stored("2").localPath, here_ / "a (2)");
    EXPECT_EQ(stored("3").localPath, here_ / "a (3)");
}

TEST_F(Transfers, ANameAboutWhichTheServerIsSilentIsNotReplaced) {
    put(here_ / "a", "new");
    put(there_ / "a", "old");
    put(there_ / "a (1)", "kept");
    std::atomic<bool> is_silent = true;
    ScriptedSftpServer slow([&](SftpRequest& request) {
        // exchange is reached only for a (1), so exactly one request about that name gets no
        // answer and the next ones are served.
        const bool is_lost = request.subject() == there_ / "a (1)" && is_silent.exchange(false);
        return is_lost ? std::optional(Bytes()) : std::nullopt;
    });
    auto& requests_clock = kept_clock();
    const auto client = slow.client(requests_clock);
    open_session("slow", client);
    start(job("1", Upload, "a", Rename, "slow"));
    until([&] { return !is_silent; });
    support::settle(*client);
    // Ends the wait for the lost answer. A name without an answer counts as taken, so the search
    // goes on to a (2).
    requests_clock.move_by(10s);
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_EQ(content_of(there_ / "a (1)"), "kept");
    EXPECT_EQ(content_of(there_ / "a (2)"), "new");
}

// Without a connection the two dates can't be compared. Ending as completed would look as if the
// file had been skipped for its age, so the job has to fail with the real reason.
TEST_F(Transfers, ALostConnectionIsNoReasonToSkipAFile) {
    put(there_ / "a", "new", 2000);
    put(here_ / "a", "old", 1000);
    server_.hang_up();
    EXPECT_EQ(run(job("1", Download, "a", OverwriteIfNewer)),
              "failed: IO error: Failed to open remote file: The connection to the server was lost");
}

// Opening a pipe can block until somebody writes to it, and /dev/zero has no end. The type is
// therefore judged before the open, and for a link by what it leads to.
TEST_P(EitherWay, OnlyRegularFilesAreOpened) {
    const auto refusal = [](const Path& path) {
        return "failed: Invalid input: Not a regular file: " + path.native();
    };
    ::mkfifo((from_ / "pipe").c_str(), 0600);
    EXPECT_EQ(run(job("1", way_, "pipe")), refusal(from_ / "pipe"));
    create_symlink("/dev/zero", from_ / "device");
    EXPECT_EQ(run(job("2", way_, "device")), refusal(from_ / "device"));
    create_directory(from_ / "folder");
    EXPECT_EQ(run(job("3", way_, "folder")), "failed: Directory transfer not supported yet.");
    EXPECT_TRUE(is_empty(to_));

    put(from_ / "file", "text");
    ::mkfifo((to_ / "file").c_str(), 0600);
    // Overwrite is no leave to write into a pipe, so the destination is judged by the same rule.
    EXPECT_EQ(run(job("4", way_, "file", Overwrite)), refusal(to_ / "file"));
}

TEST_F(Transfers, ResumingOutOfAQuestionOverwritesAndCancellingDropsIt) {
    put(here_ / "a", "new");
    put(there_ / "a", "old");
    run(job("1", Upload, "a"));
    // Ask as an answer only queues the job again. It meets the same file and puts the same
    // question, which is why the events repeat.
    ASSERT_TRUE(queue_.resolve_conflict("1", Ask));
    EXPECT_EQ(outcome("1"), "conflict");
    ASSERT_TRUE(queue_.cancel_job("1"));
    EXPECT_EQ(heard("1"), (Texts{"running", "conflict", "question", "queued", "running", "conflict",
                                 "question", "cancelled"}));
    EXPECT_FALSE(queue_.get_job_conflict("1"));

    run(job("2", Upload, "a"));
    ASSERT_TRUE(queue_.resume_job("2"));
    EXPECT_EQ(outcome("2"), "completed");
    // Resuming without a policy counts as Overwrite and is stored in the job.
    EXPECT_EQ(stored("2").conflictPolicy, Overwrite);
    EXPECT_EQ(content_of(there_ / "a"), "new");
}

TEST_F(Transfers, ACancelDuringTheCheckAsksNothing) {
    put(here_ / "a", "new");
    put(there_ / "a", "old");
    // Holds back what the server says about the file, so that the cancel falls into the check. A
    // question put after that would be about a job that has ended.
    server_.hold(there_ / "a");
    start(job("1", Upload, "a"));
    server_.await_held(there_ / "a");
    ASSERT_TRUE(queue_.cancel_job("1"));
    server_.release(there_ / "a");
    outcome("1");
    EXPECT_EQ(heard("1"), (Texts{"running", "cancelled"}));
}

} // namespace velith::sftp
