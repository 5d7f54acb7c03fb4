/*
 * Checks what has to hold for uploads and downloads alike, by running each case once in either
 * direction. A case writes a source into from_, queues a job and then looks at to_, at the events
 * heard and at the stored job. To interrupt a job it lets it stand at its first progress event,
 * changes something and sets go_on_. Where the directions differ, the expectation itself chooses
 * by way_.
 */
#include "transfers.h"

namespace velith::sftp {

using support::ScriptedSftpServer;
using support::SftpRequest;

// GoogleTest runs a parameterized case only for the values given here, so each case below runs
// twice.
INSTANTIATE_TEST_SUITE_P(Transfers, EitherWay, testing::Values(Upload, Download),
                         [](const auto& info) { return case_name(info.param); });

TEST_P(EitherWay, AFileArrivesWholeWithAnEventForEachStep) {
    put(from_ / "a", noise(300'000));
    EXPECT_EQ(run(job("1", way_, "a")), "completed");
    // Progress comes after each 131072 bytes and at the end: two full pieces and the remaining
    // 37856 make 300000.
    EXPECT_EQ(heard("1"), (Texts{"running", "131072/300000", "262144/300000", "300000/300000", "completed"}));
    EXPECT_EQ(stored("1").transferredBytes, 300'000);
    EXPECT_TRUE(content_of(to_ / "a") == noise(300'000));
    // No file below the server's folder may stay open. This is polled, as it need not be so at the
    // very moment of the result.
    until([&] { return server_.real.open_below(there_.path()) == 0; });
}

TEST_P(EitherWay, AnEmptyFileEmptiesItsDestinationWithoutProgress) {
    put(from_ / "a", "");
    // The old content tells an emptied destination from one that was never touched.
    put(to_ / "a", "old");
    run(job("1", way_, "a", ConflictPolicy::Overwrite));
    EXPECT_EQ(heard("1"), (Texts{"running", "completed"}));
    EXPECT_EQ(content_of(to_ / "a"), "");
}

TEST_P(EitherWay, ACopyIsForNoMoreAccountsThanItsSource) {
    for (const mode_t permissions : {0600, 0640, 0400, 0644}) {
        const auto name = fmt::format("{:o}", permissions);
        put(from_ / name, "secret");
        ::chmod((from_ / name).c_str(), permissions);
        EXPECT_EQ(run(job(name, way_, name)), "completed");
        // The owner can write the copy even where the source forbids it: 0400 becomes 0600, while
        // 0640 stays as it is.
        EXPECT_EQ(permissions_of(to_ / name), permissions | 0200);
    }
    put(from_ / "program", "#!/bin/sh");
    ::chmod((from_ / "program").c_str(), 0755);
    EXPECT_EQ(run(job("program", way_, "program")), "completed");
    // An upload keeps the bits for execution and a download drops them.
    EXPECT_EQ(permissions_of(to_ / "program"), way_ == Upload ? 0755 : 0644);

    put(to_ / "there", "old");
    put(from_ / "there", "new");
    ::chmod((from_ / "there").c_str(), 0600);
    run(job("there", way_, "there", ConflictPolicy::Overwrite));
    EXPECT_EQ(content_of(to_ / "there"), "new");
    // A file that is replaced keeps the permissions it had, though the source here has 0600.
    EXPECT_EQ(permissions_of(to_ / "there"), 0644);
}

TEST_P(EitherWay, ACopyKeepsItsSourcesDateSoThatTheNewerOfTheTwoIsKnown) {
    // The job counts as completed whether or not it sent anything, so only the contents tell.
    const auto is_sent = [&](const char* id) {
        EXPECT_EQ(run(job(id, way_, "a", ConflictPolicy::OverwriteIfNewer)), "completed");
        return content_of(to_ / "a") == content_of(from_ / "a");
    };
    put(from_ / "a", noise(300'000), 1'000'000);
    EXPECT_TRUE(is_sent("new"));
    EXPECT_EQ(date_of(to_ / "a"), 1'000'000);

    put(from_ / "a", noise(400'000), 1'000'001); // long before the copy was made
    EXPECT_TRUE(is_sent("changed at the source"));
    EXPECT_EQ(date_of(to_ / "a"), 1'000'001);

    // Written without a date, the file gets the present time, which is newer than the source's
    // 1'000'001.
    put(to_ / "a", "changed here");
    EXPECT_FALSE(is_sent("changed at the destination"));
    EXPECT_EQ(content_of(to_ / "a"), "changed here");
}

TEST_P(EitherWay, TheSizeAtQueueingCutsNothingOff) {
    // The job is made before its file exists, so it has no size, and its progress reports a total
    // of 0.
    const auto unknown = job("unknown", way_, "a");
    put(from_ / "a", "12345");
    run(unknown);
    EXPECT_EQ(heard("unknown"), (Texts{"running", "5/0", "completed"}));

    put(from_ / "b", "short");
    // Made while the file has 5 bytes, the job still carries that size when 400'000 have to
    // arrive.
    const auto grown = job("grown", way_, "b");
    put(from_ / "b", noise(400'000));
    EXPECT_EQ(run(grown), "completed");
    EXPECT_TRUE(content_of(to_ / "b") == noise(400'000));
}

TEST_P(EitherWay, AFileThatBecameShorterMeanwhileArrivesAsItIs) {
    put(from_ / "a", noise(900'000));
    start_and_hold_midway(job("1", way_, "a"));
    // The job has seen 900'000 bytes and sent its first piece. The copy must end where the source
    // now ends, without being filled up.
    resize_file(from_ / "a", 500'000);
    go_on_->set();
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content_of(from_ / "a"));
}

// Linux names 4096 bytes for each file in /sys, and none for those in /proc.
TEST_P(EitherWay, AFileOfTheSystemIsWholeWhateverItsSize) {
    for (const Path file : {"/sys/devices/system/cpu/online", "/proc/version"}) {
        const auto name = file.filename().native();
        // A link is followed at the source, unlike one at the destination.
        create_symlink(file, from_ / name);
        EXPECT_EQ(run(job(name, way_, name)), "completed");
        EXPECT_EQ(content_of(to_ / name), content_of(file));
    }
}

TEST_P(EitherWay, AMissingSourceLeavesTheDestinationAlone) {
    put(to_ / "a", "old");
    // Even Skip and Ask fail here, rather than being decided by the file that stands at the
    // destination.
    for (const auto policy : {ConflictPolicy::Overwrite, ConflictPolicy::Skip, ConflictPolicy::Ask}) {
        EXPECT_EQ(run(job(case_name(policy), way_, "a", policy)),
                  way_ == Upload ? "failed: IO error: No such file or directory"
                                 : "failed: IO error: Failed to open remote file: No such file");
        EXPECT_EQ(content_of(to_ / "a"), "old");
    }
}

TEST_P(EitherWay, NothingIsWrittenThroughALink) {
    put(from_ / "a", "new");
    put(to_ / "precious", "old");
    create_symlink(to_ / "precious", to_ / "a");
    const auto refusal = fmt::format("failed: Invalid input: Refusing to {} through a symbolic link: {}",
                                     json::word_of(way_), (to_ / "a").native());
    EXPECT_EQ(run(job("1", way_, "a", ConflictPolicy::Overwrite)), refusal);
    EXPECT_EQ(run(job("2", way_, "a")), refusal) << "a question would come first";
    // This reads through the link, so it is the content of "precious".
    EXPECT_EQ(content_of(to_ / "a"), "old");
}

TEST_P(EitherWay, APathWithANulIsNotTakenForAShorterOne) {
    put(here_ / "a", "here");
    put(there_ / "b", "there");
    auto odd = job("1", way_, "b", ConflictPolicy::Overwrite);
    // Functions that take C strings would end this path at the NUL and find "a", which exists for
    // that reason.
    odd.localPath = (here_ / "a").native() + '\0' + "x";
    EXPECT_EQ(run(odd), "failed: IO error: the path contains a NUL character");
    EXPECT_EQ(content_of(here_ / "a") + content_of(there_ / "b"), "herethere");
}

TEST_P(EitherWay, ACancelBeforeTheOpenLeavesTheOldFile) {
    put(from_ / "a", "new");
    put(to_ / "a", "old");
    // The path must be held before the start. The job then stands at its first request about this
    // file until the release, and the cancel comes in between.
    server_.hold(there_ / "a");
    start(job("1", way_, "a", ConflictPolicy::Overwrite));
    server_.await_held(there_ / "a");
    ASSERT_TRUE(queue_.cancel_job("1"));
    server_.release(there_ / "a");
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_EQ(content_of(to_ / "a"), "old");
}

TEST_P(EitherWay, ACancelMidwayRemovesTheHalfAndIsToldAfterwards) {
    put(from_ / "a", noise(900'000));
    start_and_hold_midway(job("1", way_, "a"));
    ASSERT_TRUE(queue_.cancel_job("1"));
    // The cancel is only noted so far: the job stands in its progress event and counts as running
    // until it has cleaned up, so that a retry is refused.
    EXPECT_EQ(stored("1").status, Running);
    EXPECT_EQ(call("sftp_retry_job", {{"jobId", "1"}}),
              "Failed to retry job: Invalid input: Job 1 is still running; cannot retry yet");
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_EQ(heard("1"), (Texts{"running", "131072/900000", "cancelled"}));
    EXPECT_FALSE(exists(to_ / "a"));

    // The half is gone, so what stands there now is somebody else's.
    put(to_ / "a", "another's");
    // The job has no policy, so a file that isn't its own must lead to a question.
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "conflict");
    EXPECT_EQ(stored("1").transferredBytes, 0);
}

TEST_P(EitherWay, AFileIsReplacedOnlyByAWholeOne) {
    put(from_ / "a", noise(900'000));
    put(to_ / "a", "old");
    permissions(to_ / "a", std::filesystem::perms(0640));
    start_and_hold_midway(job("1", way_, "a", ConflictPolicy::Overwrite));
    EXPECT_EQ(content_of(to_ / "a"), "old");
    ASSERT_TRUE(queue_.cancel_job("1"));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_EQ(content_of(to_ / "a"), "old");
    // A single entry means that nothing of the half copy is left beside the old file.
    EXPECT_EQ(entries_in(to_), 1);

    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == noise(900'000));
    // The new file takes over the permissions of the one it replaces.
    EXPECT_EQ(permissions_of(to_ / "a"), 0640);
    EXPECT_EQ(entries_in(to_), 1);
}

TEST_P(EitherWay, ALostConnectionFailsTheJobWithItsReason) {
    // Large, so that much is still to be sent when the connection goes after the first event.
    put(from_ / "a", noise(40'000'000));
    start_and_lose_midway(job("1", way_, "a"));

    // The first server is dead, so a second one gets a session of its own. Overwrite covers what
    // the lost job may have left behind.
    const support::SftpServer again;
    open_session("new", again.client);
    EXPECT_EQ(run(job("2", way_, "a", ConflictPolicy::Overwrite, "new")), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content_of(from_ / "a"));
}

// A folder of the server can be mounted on this computer, whose looks at a file may be some seconds old.
TEST_P(EitherWay, AFileThatIsItsOwnDestinationIsNotEmptied) {
    // Size and date are the same invented ones for each path, so they can't tell the job that it
    // reads and writes one file.
    ScriptedSftpServer late([](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type == PacketType::stat || request.type == PacketType::lstat)
            return request.answer(PacketType::attributes,
                                  Attributes{.size = 4, .permissions = S_IFREG | 0644, .times = {{1, 1}}});
        return std::nullopt;
    });
    open_session("late", late.client());
    put(there_ / "a", "text");
    create_hard_link(there_ / "a", there_ / "b"); // so that the file itself is written
    auto onto_itself = job("1", way_, "a", ConflictPolicy::Overwrite, "late");
    onto_itself.localPath = onto_itself.remotePath;
    EXPECT_EQ(run(onto_itself), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "text");
}

} // namespace velith::sftp
