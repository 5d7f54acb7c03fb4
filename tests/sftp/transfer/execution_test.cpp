/*
 * Runs whole transfers and checks bytes, permissions, dates, counters and events, and above all
 * what lies at the destination after a cancel, a full disk, a lost connection or somebody else's
 * write. An old file is normally replaced by a finished copy with a name in .tmp beside it; where
 * that is impossible the old file itself is written, and scripts choose between the two ways by
 * refusing .tmp names or renames. After a failure a later job may go on with the half that is
 * left, provided it can be recognised. A job held midway has to be waited for before the
 * disturbance comes, and go_on_ lets it run on. The clocks are moved by hand: clock_ counts
 * towards a stall, and a kept_clock towards the time limit of requests.
 */
#include "support/command.h"
#include "transfers.h"

#include <sys/resource.h>

namespace velith::sftp {

using support::ScriptedSftpServer;
using support::SftpRequest;

// Gives EitherWay its two directions. The cases of EitherWay in conflict_test.cpp run through this
// too, so it must stand only once in the program.
INSTANTIATE_TEST_SUITE_P(Transfers, EitherWay, testing::Values(Upload, Download),
                         [](const auto& info) { return case_name(info.param); });

TEST_P(EitherWay, AFileArrivesWholeWithAnEventForEachStep) {
    put(from_ / "a", noise(300'000));
    EXPECT_EQ(run(job("1", way_, "a")), "completed");
    // An event comes after every 131072 bytes and once more at the end: 131072, 262144, and then
    // the rest up to 300000.
    EXPECT_EQ(heard("1"), (Texts{"running", "131072/300000", "262144/300000", "300000/300000", "completed"}));
    EXPECT_EQ(stored("1").transferredBytes, 300'000);
    EXPECT_TRUE(content_of(to_ / "a") == noise(300'000));
    // The last close may follow the completed event, so this waits until the server has nothing
    // open below the folder.
    until([&] { return server_.real.open_below(there_.path()) == 0; });
}

// No byte is sent and so no progress is told, but the old content has to go all the same.
TEST_P(EitherWay, AnEmptyFileEmptiesItsDestinationWithoutProgress) {
    put(from_ / "a", "");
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
        // The owner can write the copy in any case, so 0400 arrives as 0600. The rights of group
        // and others are those of the source.
        EXPECT_EQ(permissions_of(to_ / name), permissions | 0200);
    }
    put(from_ / "program", "#!/bin/sh");
    ::chmod((from_ / "program").c_str(), 0755);
    EXPECT_EQ(run(job("program", way_, "program")), "completed");
    // An upload keeps the right to execute, while a downloaded file doesn't become a program by
    // itself: 0755 arrives as 0644.
    EXPECT_EQ(permissions_of(to_ / "program"), way_ == Upload ? 0755 : 0644);

    // A file that is replaced keeps its own permissions, so it stays at 0644 although its source
    // has 0600.
    put(to_ / "there", "old");
    put(from_ / "there", "new");
    ::chmod((from_ / "there").c_str(), 0600);
    run(job("there", way_, "there", ConflictPolicy::Overwrite));
    EXPECT_EQ(content_of(to_ / "there"), "new");
    EXPECT_EQ(permissions_of(to_ / "there"), 0644);
}

// Read and write requests both begin with the handle, followed by the offset in 64 bits, so this
// serves for either. The handle has to be taken from the fields first, because taking it moves on
// to the offset.
std::uint64_t offset_of(const SftpRequest& write) {
    auto fields = write.fields();
    fields.text();
    return fields.number<std::uint64_t>();
}

time_t date_of(const Path& file) {
    // Set to zero, so that a missing file gives the date 0 and not whatever was in memory.
    struct stat status{};

    ::stat(file.c_str(), &status);
    return status.st_mtime;
}

// If a copy had the date on which it was made, a source changed at 1000001 would look older than
// its own copy and would no longer be sent. Only with the source's date does OverwriteIfNewer
// compare the two contents' ages.
TEST_P(EitherWay, ACopyKeepsItsSourcesDateSoThatTheNewerOfTheTwoIsKnown) {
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

    // Written without a date, so it gets the current time and is newer than the source.
    put(to_ / "a", "changed here");
    EXPECT_FALSE(is_sent("changed at the destination"));
    EXPECT_EQ(content_of(to_ / "a"), "changed here");
}

// Skip and OverwriteIfNewer leave a file that is there, but a half left by an ended transfer must
// be completed. The cases draw the line between such a half and a file that somebody wants to keep
// as it is, by its bytes, its size and its two dates.
TEST_P(EitherWay, HalfAFileDoesNotPassForAWholeOne) {
    const auto content = noise(300'000);
    // 40960 bytes of noise and then nothing but zeros, so that pieces from the start and from the
    // end are found in many such images.
    const auto image = noise(40'960) + std::string(400'000, '\0');
    const auto today = std::time(nullptr);
    for (const auto policy : {ConflictPolicy::OverwriteIfNewer, ConflictPolicy::Skip}) {
        SCOPED_TRACE(case_name(policy));
        const auto is_sent = [&](std::string name, const std::string& whole, const std::string& there,
                                 time_t modified, time_t accessed) {
            name += case_name(policy);
            put(from_ / name, whole, 1'000'000);
            put(to_ / name, there);
            // utimes takes the time of the last access first and that of the last change second,
            // the reverse of the order of the lambda's parameters.
            const timeval times[] = {{accessed, 0}, {modified, 0}};
            ::utimes((to_ / name).c_str(), times);
            EXPECT_EQ(run(job(name, way_, name, policy)), "completed");
            const auto now = content_of(to_ / name);
            // Whatever is decided, no mixture of the two contents may result.
            EXPECT_TRUE(now == whole || now == there);
            return now == whole;
        };
        // The beginning of the source, changed and accessed today, passes for a half and is
        // completed under both policies.
        EXPECT_TRUE(is_sent("half", content, content.substr(0, 196'608), today, today));
        for (const std::size_t size : {0, 1, 200'000}) // as if somebody has taken away the end
            EXPECT_FALSE(is_sent(std::to_string(size), content, content.substr(0, size), today, 1'000'000));
        // An empty file is a beginning of any source, so its bytes prove nothing. With today's
        // date it is left alone.
        EXPECT_FALSE(is_sent("made by a program, which writes it later", content, "", today, today));
        // The file already has the source's date of 1000000 but no bytes, as when the date has
        // reached the disk and the content hasn't. It can be filled without loss.
        EXPECT_TRUE(is_sent("not yet on the disk at a power cut", content, "", 1'000'000, today));
        // Dated 999900 and so older than the source of 1000000, it counts as an ordinary old file:
        // OverwriteIfNewer replaces it and Skip keeps it.
        EXPECT_EQ(is_sent("a log before it grew", content, content.substr(0, 196'608), 999'900, today),
                  policy == ConflictPolicy::OverwriteIfNewer);
        // Two images of a disk begin with the same partition table, and end in the same free space.
        auto in_use = image.substr(0, 196'608);
        // The changed byte at 100000 lies behind the noise, which ends at 40960, and before the
        // end at 196608. Comparing only the two ends would take this file for a half and overwrite
        // it.
        in_use[100'000] = 'x';
        EXPECT_FALSE(is_sent("image", image, in_use, today, today));
    }
}

// An empty file shows nothing of where it came from. What tells is the note that a running velith
// keeps of its new files, together with the time at which the file was made.
TEST_P(EitherWay, AnEmptyFileIsFilledOnlyIfAnEndedVelithCanHaveLeftIt) {
    const auto today = std::time(nullptr);
    // Uses the policy Skip, which leaves a file alone unless it is taken for a remnant. Content
    // afterwards therefore means that it was recognised as one.
    const auto is_filled = [&](TransferQueue& queue, const std::string& name, time_t made) {
        put(from_ / name, "last week's", 1'000'000);
        put(to_ / name, "", made);
        queue.enqueue(job(name, way_, name, ConflictPolicy::Skip));
        until([&] { return queue.list_all_jobs().back().status == Completed; });
        return !content_of(to_ / name).empty();
    };
    const auto client_of = [&](const std::string& id) { return sessions_.get_active_sftp(id); };

    put(from_ / "a", noise(900'000));
    // The job stays held, so its queue doesn't tidy up and leaves the note as a killed program
    // would.
    start_and_hold_midway(job("1", way_, "a")); // and there velith is killed
    {
        // A further queue over the same data stands for the next start of the program, and leaving
        // the block ends it.
        TransferQueue next(app_, client_of);
        EXPECT_TRUE(is_filled(next, "left", today + 600)); // the server's clock is fast
        // 40000 seconds before the note, it can't come from the transfers that the note is about.
        EXPECT_FALSE(is_filled(next, "made the evening before", today - 40'000));
    }
    // The note has to last beyond the first start after the end, or files found only later would
    // stay empty.
    TransferQueue the_day_after(app_, client_of);
    EXPECT_TRUE(is_filled(the_day_after, "left too", today));
}

// What matters for the removal is who made the file. An empty file that was there before the job
// stays after a cancel, even though the job had begun to fill it.
TEST_P(EitherWay, ACancelLeavesAnEmptyFileThatWasThereBefore) {
    put(from_ / "a", noise(900'000), 1'000'000);
    // The empty file has the date of its source, and so Skip takes it for one that lost its
    // content and fills it.
    put(to_ / "a", "", 1'000'000); // as after a power cut
    start_and_hold_midway(job("1", way_, "a", ConflictPolicy::Skip));
    ASSERT_TRUE(queue_.cancel_job("1"));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_TRUE(exists(to_ / "a"));
    // The cancelled job must leave the file in a state in which the next Skip still fills it.
    EXPECT_EQ(run(job("2", way_, "a", ConflictPolicy::Skip)), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == noise(900'000));

    // Once that file is gone, the next one at its place is the transfer's own.
    put(to_ / "b", "", 1'000'000);
    put(from_ / "b", noise(900'000), 1'000'000);
    // Job 3 finds the empty file and leaves it when it is cancelled. It is then removed by hand,
    // so job 4 makes its own file, and a cancel takes that one away.
    for (const std::string id : {"3", "4"}) {
        const auto cancelling =
            app_.listen("sftp-job-progress-" + id, [&](auto&) { (void)queue_.cancel_job(id); });
        EXPECT_EQ(run(job(id, way_, "b", ConflictPolicy::Skip)), "cancelled");
        EXPECT_EQ(exists(to_ / "b"), id == "3");
        remove(to_ / "b");
    }
}

TEST_F(Transfers, WhatEndsWithItsSessionLeavesNoNoteOfNewFiles) {
    for (const std::string id : {"1", "2", "3"})
        put(here_ / id, noise(900'000));
    start_and_hold_midway(job("1", Upload, "1"));
    start_and_hold_midway(job("2", Upload, "2"));
    // Jobs 1 and 2 are held while this one has yet to begin, so closing the session meets running
    // and waiting jobs at once.
    start(job("3", Upload, "3"));
    const auto note = data_ / "new-files/latest";
    EXPECT_TRUE(exists(note));
    sessions_.close_all_for_owner(1'000);
    go_on_->set();
    EXPECT_EQ(outcome("3"), "failed: SFTP session no longer exists");
    // A note left behind would let the next start take somebody's empty file for a remnant of
    // these jobs.
    until([&] { return !exists(note); });
}

TEST_F(Transfers, ACancelledRetryLeavesAnOldFileThatIsWrittenItself) {
    std::atomic<bool> is_full = true;
    ScriptedSftpServer server([&](SftpRequest& request) {
        // Without .tmp names the old file itself has to be written, and the first try breaks off
        // at 500000 bytes. What is there then is half new and half old.
        const bool is_refused =
            request.subject().ends_with(".tmp") ||
            (is_full && request.type == PacketType::write && offset_of(request) >= 500'000);
        return is_refused ? std::optional(request.status(StatusCode::permission_denied)) : std::nullopt;
    });
    open_session("f", server.client());
    put(here_ / "a", noise(900'000));
    // As long as the source but moved by one byte, so that its content can't be taken for a
    // beginning of the new one.
    put(there_ / "a", noise(900'000).substr(1) + "x");
    EXPECT_TRUE(run(job("1", Upload, "a", ConflictPolicy::Overwrite, "f")).starts_with("failed"));
    is_full = false;
    const auto arrived = hold_midway("1");
    ASSERT_TRUE(queue_.retry_job("1"));
    arrived->wait();
    ASSERT_TRUE(queue_.cancel_job("1"));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    // The file is damaged already, yet it was there before the job. A cancel may remove only what
    // the job itself has made.
    EXPECT_TRUE(exists(there_ / "a"));
}

TEST_F(Transfers, AFileOfWhichAFullDiskTakesNothingIsRemoved) {
    // A limit of 0 blocks lets files be made but takes no byte. The signal is ignored, because it
    // would otherwise kill the server instead of letting the write fail.
    const support::SftpServer full("trap '' XFSZ; ulimit -S -f 0; exec");
    open_session("full", full.client);
    put(here_ / "a", "text", 1'000'000);
    EXPECT_EQ(run(job("1", Upload, "a", ConflictPolicy::Ask, "full")),
              "failed: IO error: The server's disk may be full");
    // With the source's date and no content, the empty file could be taken for a finished copy
    // later on.
    EXPECT_TRUE(is_empty(there_.path())) << "it would pass for a whole file";
}

// After an upload the client sets size, date and permissions of the open file. These servers
// refuse that, only pretend to do it, or restrict how a file can be opened, and the content has to
// be right with each of them.
TEST_F(Transfers, AServerThatSetsNothingOfAnOpenFileGetsItsFilesAllTheSame) {
    const auto answer_to = [](PacketType type, StatusCode code) {
        return [=](SftpRequest& request) {
            return request.type == type ? std::optional(request.status(code)) : std::nullopt;
        };
    };
    // As where no files lie behind it: it doesn't write on in an old one.
    const auto replaces_only = [](SftpRequest& request) -> std::optional<Bytes> {
        // The bits of the open flags in SFTP. An open for writing is let through only if it
        // empties the file or insists on making a new one.
        constexpr std::uint32_t write = 2, truncate_or_exclusive = 16 | 32;
        auto fields = request.fields();
        if (request.type == PacketType::readlink || request.type == PacketType::fsetstat)
            return request.status(StatusCode::unsupported);
        // Taking the path out of the fields is also what brings the reader to the flags behind it.
        if (request.type != PacketType::open || fields.text().empty())
            return std::nullopt;
        const auto flags = fields.number<std::uint32_t>();
        return flags & write && !(flags & truncate_or_exclusive)
                   ? std::optional(request.status(StatusCode::unsupported))
                   : std::nullopt;
    };
    // From an open for writing until the next close, an open for reading is told that there is no
    // such file. The copy therefore can't be read back before it is closed.
    const auto shows_whole_files = [is_written = false](SftpRequest& request) mutable {
        constexpr std::uint32_t read = 1;
        auto fields = request.fields();
        if (request.type == PacketType::close)
            is_written = false;
        if (request.type != PacketType::open || fields.text().empty())
            return std::optional<Bytes>();
        const bool is_read = fields.number<std::uint32_t>() == read;
        const bool is_refused = is_read && is_written;
        is_written |= !is_read;
        return is_refused ? std::optional(request.status(StatusCode::no_such_file)) : std::nullopt;
    };
    // The third one answers ok and changes nothing, so the answer alone doesn't prove that a size
    // or date was set.
    const std::pair<const char*, ScriptedSftpServer::Script> servers[] = {
        {"shows whole files", shows_whole_files},
        {"refuses", answer_to(PacketType::fsetstat, StatusCode::unsupported)},
        {"only says so", answer_to(PacketType::fsetstat, StatusCode::ok)},
        {"replaces only", replaces_only}};
    for (const auto& [name, script] : servers) {
        SCOPED_TRACE(name);
        ScriptedSftpServer server(script);
        open_session(name, server.client());
        put(here_ / name, "a long text", 1'000'000);
        EXPECT_EQ(run(job(name, Upload, name, {}, name)), "completed");
        EXPECT_EQ(content_of(there_ / name), "a long text");
        // 5 bytes over 11: if the old file weren't cut, the end of the long text would still stand
        // behind the new one.
        put(here_ / name, "short", 1'000'001);
        const auto again = std::string(name) + " again";
        EXPECT_EQ(run(job(again, Upload, name, ConflictPolicy::Overwrite, name)), "completed");
        EXPECT_EQ(content_of(there_ / name), "short");
    }
}

// A save made by another program gets the server's current time and not the date of the local
// file. With a clock that is years behind, the fresh save would otherwise look older than what it
// replaces.
TEST_F(Transfers, WhatAnotherProgramHasSavedIsNewOnTheServer) {
    std::uint64_t size_after = 0;
    queue_.on_upload([&](const TransferJob&) {
        // The stamp of what was uploaded comes back here. Its size shows below whose bytes it was
        // taken from.
        return SaveUpload{.ended = [&](auto& uploaded) { size_after = uploaded.value().size; }};
    });
    put(here_ / "a", "saved by a slow clock", 1'000'000);
    EXPECT_EQ(run(job("1", Upload, "a")), "completed");
    EXPECT_GT(date_of(there_ / "a"), std::time(nullptr) - 60);

    // In a folder that the user may enter but not read, the new file is still known.
    const support::SftpServer other(support::SftpServerProcess::as_nobody);
    open_session("n", other.client);
    ::chmod((there_ / "a").c_str(), 0666);
    ::chmod(there_.path().c_str(), 0711);
    put(here_ / "a", "saved again");
    EXPECT_EQ(run(job("2", Upload, "a", ConflictPolicy::Overwrite, "n")), "completed");
    // The length of "saved again". The folder can't be listed, so the stamp has to be had from the
    // file by its name.
    EXPECT_EQ(size_after, 11u);

    // The next save must not take what a colleague saves right after this one for its own.
    ScriptedSftpServer busy([&](SftpRequest& request) -> std::optional<Bytes> {
        auto fields = request.fields();
        if (request.type != PacketType::extended || fields.text() != "posix-rename@openssh.com")
            return std::nullopt;
        // The script does the rename itself and writes the colleague's text before it answers. The
        // client's first chance to look comes after both.
        const Path from = fields.text();
        rename(from, Path(fields.text()));
        put(there_ / "a", "of a colleague");
        return request.status(StatusCode::ok);
    });
    open_session("b", busy.client());
    put(here_ / "a", "mine");
    EXPECT_EQ(run(job("3", Upload, "a", ConflictPolicy::Overwrite, "b")), "completed");
    until([&] { return content_of(there_ / "a") == "of a colleague"; });
    // The 4 bytes of "mine", and not the 14 of the colleague's text. A stamp of the latter would
    // let the next save replace that text without a word.
    EXPECT_EQ(size_after, 4u);
}

TEST_F(Transfers, ASaveFailsWhereAColleagueHasSavedMeanwhile) {
    queue_.on_upload([](const TransferJob&) {
        // The file matches the stamp of "old" at the start and no longer when the copy is
        // finished. The callback must stay silent, because the old file itself was not written and
        // nothing half is left.
        return SaveUpload{Stamp::of(as_bytes("old")), [](auto&) { ADD_FAILURE(); }};
    });
    put(here_ / "a", noise(900'000));
    put(there_ / "a", "old", 1000);
    start_and_hold_midway(job("1", Upload, "a", ConflictPolicy::Overwrite));
    put(there_ / "a", "of a colleague");
    go_on_->set();
    EXPECT_EQ(outcome("1"),
              "failed: IO error: Failed to replace the old file: somebody has changed it meanwhile");
    EXPECT_EQ(content_of(there_ / "a"), "of a colleague");
}

// A program on the server can count up a number right after each save, which changes neither size nor time.
TEST_F(Transfers, ASaveReplacesNothingThatWasWrittenInTheSecondOfTheLastOne) {
    // Handed from each save to the next, as an editing program would do it. It is empty for the
    // first one, where no file is there yet.
    std::optional<Stamp> stamp;
    queue_.on_upload([&](const TransferJob&) {
        return SaveUpload{stamp, [&](auto& uploaded) { stamp = uploaded.value(); }};
    });
    put(here_ / "a", "serial 1, mine");
    const auto save = [&](const std::string& id) { return run(job(id, Upload, "a")); };
    EXPECT_EQ(save("first"), "completed");
    EXPECT_EQ(save("the same again"), "completed");
    const auto second = date_of(there_ / "a");
    // As long as the saved text and in the same second, so only the bytes tell that it is another
    // one.
    put(there_ / "a", "serial 2, mine", second);
    put(here_ / "a", "serial 1, more");
    EXPECT_EQ(save("next"),
              "failed: IO error: Failed to replace the old file: somebody has changed it meanwhile");
    EXPECT_EQ(content_of(there_ / "a"), "serial 2, mine");
    // With the bytes of the last save back in place the next one goes through, so it is the
    // content that decides.
    put(there_ / "a", "serial 1, mine", second);
    EXPECT_EQ(save("last"), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "serial 1, more");
}

// Only after half a save may the next one replace what is there without a question.
TEST_F(Transfers, ASaveThatFailsIsToldAsHalfOnlyWhereTheOldFileItselfWasWritten) {
    int halves = 0;
    // A success would add 100 and a failure adds 1, so the sum shows at once which of the two was
    // told.
    queue_.on_upload([&](const TransferJob&) {
        return SaveUpload{.ended = [&](auto& uploaded) { halves += uploaded ? 100 : 1; }};
    });
    bool takes_new_files = true;
    ScriptedSftpServer full([&](SftpRequest& request) {
        const bool is_refused =
            request.type == PacketType::write || (request.subject().ends_with(".tmp") && !takes_new_files);
        return is_refused ? std::optional(request.status(StatusCode::failure)) : std::nullopt;
    });
    open_session("f", full.client());
    // The first two sizes may be written to a new file beside the old one, so their failure harms
    // nothing and isn't told. With 3 bytes the script refuses .tmp names, the old file itself is
    // opened for writing, and the failure has to be told as half.
    for (const std::size_t size : {900'000, 10, 3}) {
        takes_new_files = size > 3;
        put(there_ / "a", "old");
        put(here_ / "a", noise(size));
        const auto id = std::to_string(size);
        EXPECT_EQ(run(job(id, Upload, "a", ConflictPolicy::Overwrite, "f")),
                  takes_new_files
                      ? "failed: IO error: The server's disk may be full"
                      : "failed: IO error: Failed to write the whole file: The server's disk may be full");
        EXPECT_EQ(content_of(there_ / "a"), "old");
        EXPECT_EQ(halves, takes_new_files ? 0 : 1);
    }
}

TEST_P(EitherWay, TheSizeAtQueueingCutsNothingOff) {
    // Made before its source exists, so the job has no size. That is where the 0 in the progress
    // 5/0 comes from.
    const auto unknown = job("unknown", way_, "a");
    put(from_ / "a", "12345");
    run(unknown);
    EXPECT_EQ(heard("unknown"), (Texts{"running", "5/0", "completed"}));

    put(from_ / "b", "short");
    // Queued with a size of 5 bytes, while 400000 are there when it runs. A transfer that stopped
    // at the stored size would cut off the rest.
    const auto grown = job("grown", way_, "b");
    put(from_ / "b", noise(400'000));
    EXPECT_EQ(run(grown), "completed");
    EXPECT_TRUE(content_of(to_ / "b") == noise(400'000));
}

TEST_F(Transfers, AFileThatTheServerEndsTooEarlyIsNotDone) {
    constexpr std::uint64_t whole = 300'000, given = 200'000;
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::read)
            return std::nullopt;
        const auto offset = offset_of(request);
        // A read that begins at or behind the end gets the end of the file, as from a server whose
        // file really is that short.
        if (offset >= given)
            return request.status(StatusCode::end_of_file);
        const auto at = request.packet.size() - 4;
        const auto length = wire::Reader(ByteView(request.packet).subspan(at)).number<std::uint32_t>();
        // The sum is cut to 200000 before the offset is taken off. A read of 32768 bytes at 180224
        // would end at 212992 and is shortened to 19776.
        overwrite_number(request.packet, at,
                         static_cast<std::uint32_t>(std::min(length + offset, given) - offset));
        return std::nullopt;
    });
    open_session("e", server.client());
    const std::string reason = "Only 200000 of the file's 300000 bytes came from the server";
    put(there_ / "a", std::string(whole, 'x'));
    EXPECT_EQ(run(job("new", Download, "a", {}, "e")), "failed: IO error: " + reason);
    put(here_ / "a", "old");
    EXPECT_EQ(run(job("old", Download, "a", ConflictPolicy::Overwrite, "e")), "failed: IO error: " + reason);
    EXPECT_EQ(content_of(here_ / "a"), "old");
    // Some network drives name a wrong size, and their files must be had all the same.
    ASSERT_TRUE(queue_.retry_job("old"));
    EXPECT_EQ(outcome("old"), "completed");
    EXPECT_EQ(content_of(here_ / "a"), std::string(given, 'x'));
    EXPECT_EQ(call("sftp_read_file", {{"sessionId", "e"}, {"path", there_ / "a"}}),
              "Failed to read file: IO error: Failed to read chunk: " + reason);
}

// Losing its end while it is sent doesn't fail a job: the 500000 bytes that are left are the whole
// file now, and the copy has to match them.
TEST_P(EitherWay, AFileThatBecameShorterMeanwhileArrivesAsItIs) {
    put(from_ / "a", noise(900'000));
    start_and_hold_midway(job("1", way_, "a"));
    resize_file(from_ / "a", 500'000);
    go_on_->set();
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content_of(from_ / "a"));
}

// Part of the long text is on its way when the source becomes three bytes of another one. The
// mixture must not take the old file's place, and the retry begins with the new text.
TEST_F(Transfers, AFileThatIsWrittenAnewWhileItIsSentReplacesNothing) {
    put(here_ / "a", noise(900'000));
    put(there_ / "a", "old");
    start_and_hold_midway(job("1", Upload, "a", ConflictPolicy::Overwrite));
    put(here_ / "a", "new");
    go_on_->set();
    EXPECT_EQ(outcome("1"), "failed: IO error: The file was changed while it was sent. Try again");
    EXPECT_EQ(content_of(there_ / "a"), "old");
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "new");
}

TEST_F(Transfers, AMixtureOfTwoSavesReplacesNothing) {
    queue_.on_upload([](const TransferJob&) { return SaveUpload{.ended = [](auto&) { ADD_FAILURE(); }}; });
    put(here_ / "a", noise(900'000));
    put(there_ / "a", "old");
    start_and_hold_midway(job("1", Upload, "a", ConflictPolicy::Overwrite));
    // The new text has the same length, so the size doesn't give the change away.
    put(here_ / "a", std::string(900'000, 'x'));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "failed: IO error: The file was changed while it was sent. Try again");
    // The mixture that was sent beside the old file has been removed again.
    EXPECT_EQ(entries_in(there_.path()), 1);
    EXPECT_EQ(content_of(there_ / "a"), "old");
}

// Linux names 4096 bytes for each file in /sys, and none for those in /proc.
TEST_P(EitherWay, AFileOfTheSystemIsWholeWhateverItsSize) {
    // For one the size is too large and for the other it is 0, so reading has to go on until the
    // end of the file comes and not until the size is reached.
    for (const Path file : {"/sys/devices/system/cpu/online", "/proc/version"}) {
        const auto name = file.filename().native();
        create_symlink(file, from_ / name);
        EXPECT_EQ(run(job(name, way_, name)), "completed");
        EXPECT_EQ(content_of(to_ / name), content_of(file));
    }
}

TEST_P(EitherWay, AMissingSourceLeavesTheDestinationAlone) {
    put(to_ / "a", "old");
    // The source is looked at before the destination. Otherwise Ask would put a question about a
    // file that can't be sent, Skip would pass for done, and Overwrite could harm the old file
    // first.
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
    // Writing through the link would change precious, a file that the job doesn't name. Overwrite
    // gives leave for the destination itself and not for what a link leads to.
    create_symlink(to_ / "precious", to_ / "a");
    const auto refusal = fmt::format("failed: Invalid input: Refusing to {} through a symbolic link: {}",
                                     json::word_of(way_), (to_ / "a").native());
    EXPECT_EQ(run(job("1", way_, "a", ConflictPolicy::Overwrite)), refusal);
    EXPECT_EQ(run(job("2", way_, "a")), refusal) << "a question would come first";
    // Read through the link, so this shows that precious still has its bytes.
    EXPECT_EQ(content_of(to_ / "a"), "old");
}

TEST_P(EitherWay, APathWithANulIsNotTakenForAShorterOne) {
    put(here_ / "a", "here");
    put(there_ / "b", "there");
    auto odd = job("1", way_, "b", ConflictPolicy::Overwrite);
    // System calls end a path at the first NUL, so this one would be taken for here_ / "a". The
    // whole string has to be refused before it gets that far.
    odd.localPath = (here_ / "a").native() + '\0' + "x";
    EXPECT_EQ(run(odd), "failed: IO error: the path contains a NUL character");
    EXPECT_EQ(content_of(here_ / "a") + content_of(there_ / "b"), "herethere");
}

TEST_P(EitherWay, ACancelBeforeTheOpenLeavesTheOldFile) {
    put(from_ / "a", "new");
    put(to_ / "a", "old");
    // The server's file is the destination of an upload and the source of a download. Holding the
    // answer about it stops either one before its destination is touched.
    server_.hold(there_ / "a");
    start(job("1", way_, "a", ConflictPolicy::Overwrite));
    server_.await_held(there_ / "a");
    ASSERT_TRUE(queue_.cancel_job("1"));
    server_.release(there_ / "a");
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_EQ(content_of(to_ / "a"), "old");
}

// A cancel is only a request until the half is removed. Up to then the status stays Running and a
// retry is refused, because the new run would meet the old one's file.
TEST_P(EitherWay, ACancelMidwayRemovesTheHalfAndIsToldAfterwards) {
    put(from_ / "a", noise(900'000));
    start_and_hold_midway(job("1", way_, "a"));
    ASSERT_TRUE(queue_.cancel_job("1"));
    EXPECT_EQ(stored("1").status, Running);
    EXPECT_EQ(call("sftp_retry_job", {{"jobId", "1"}}),
              "Failed to retry job: Invalid input: Job 1 is still running; cannot retry yet");
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_EQ(heard("1"), (Texts{"running", "131072/900000", "cancelled"}));
    EXPECT_FALSE(exists(to_ / "a"));

    // The half is gone, so what stands there now is somebody else's.
    put(to_ / "a", "another's");
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "conflict");
    // Nothing of the first try is left, so its count must not remain either.
    EXPECT_EQ(stored("1").transferredBytes, 0);
}

// The new bytes gather in a second file, which takes the name only when it is whole. Midway, after
// a cancel and until the end of the retry the old content stays readable.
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
    EXPECT_EQ(entries_in(to_), 1);

    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == noise(900'000));
    // The new file takes over the permissions of the one it replaces.
    EXPECT_EQ(permissions_of(to_ / "a"), 0640);
    EXPECT_EQ(entries_in(to_), 1);
}

// The running program keeps its old file although the name leads to a new one, so the download
// neither fails nor disturbs the program.
TEST_F(Transfers, ADownloadReplacesAProgramThatRuns) {
    copy_file("/usr/bin/sleep", here_ / "a");
    put(there_ / "a", "new");
    const auto program = (here_ / "a").string();
    const char* const command[] = {program.c_str(), "1000", nullptr};
    pid_t running;
    ASSERT_EQ(
        ::posix_spawn(&running, command[0], nullptr, nullptr, const_cast<char* const*>(command), environ), 0);
    EXPECT_EQ(run(job("1", Download, "a", ConflictPolicy::Overwrite)), "completed");
    EXPECT_EQ(content_of(here_ / "a"), "new");
    ::kill(running, SIGKILL);
    ::waitpid(running, nullptr, 0);
}

TEST_F(Transfers, AMountedFileIsOverwrittenItselfAndThenNobodyStopsTheJob) {
    put(there_ / "a", "hidden by the mount");
    // A file that is itself a mount point can't be replaced by a rename. The copy beside it fails
    // to take its place, and the mounted file has to be written in a second pass.
    const support::SftpServer server(support::SftpServerProcess::with_mounted(there_ / "a"));
    open_session("m", server.client);
    const auto send = [&](const std::string& id, std::size_t size) {
        put(here_ / "a", noise(size));
        return run(job(id, Upload, "a", ConflictPolicy::Overwrite, "m"));
    };
    // there_ shows only the file below the mount, so what has arrived must be fetched through the
    // same server. One entry in the folder means that the helping copy is gone.
    const auto expect_arrived = [&](const std::string& id) {
        auto back = job("back " + id, Download, "a", {}, "m");
        back.localPath = here_ / id;
        EXPECT_EQ(run(back), "completed");
        EXPECT_TRUE(content_of(here_ / id) == content_of(here_ / "a"));
        EXPECT_EQ(entries_in(there_.path()), 1);
    };
    std::uint64_t before = 0;
    Texts refusals;
    const auto stopping = app_.listen("sftp-job-progress-1", [&](const std::string& payload) {
        const auto now = json::read<JobProgressPayload>(payload).value().transferredBytes;
        // The count falls when the second pass begins, for instance from 900000 to 131072. From
        // there on the old file is no longer whole, and both pausing and stopping have to be
        // refused.
        if (now < std::exchange(before, now))
            for (const std::string action : {"pause", "cancel"})
                refusals.push_back(call(fmt::format("sftp_{}_job", action), {{"jobId", "1"}}));
    });
    EXPECT_EQ(send("1", 900'000), "completed");
    const std::string reason =
        "The old file itself is being written. If that stopped half-way, the file would be damaged.";
    EXPECT_EQ(refusals, (Texts{"Failed to pause job: Invalid input: " + reason,
                               "Failed to cancel job: Invalid input: " + reason}));
    EXPECT_EQ(heard_statuses("1"), (Texts{"running", "completed"}));
    expect_arrived("1");

    // The mounted file has room for 900000 bytes but not for 2000000. Both tries fail, and the
    // content from before has to be put back.
    const auto too_large = "failed: IO error: Failed to write content: The server's disk may be full";
    EXPECT_EQ(send("2", 2'000'000), too_large);
    ASSERT_TRUE(queue_.retry_job("2"));
    EXPECT_EQ(outcome("2"), too_large);
    // The same noise as in the first upload, as something to compare with what the server should
    // still have.
    put(here_ / "a", noise(900'000));
    expect_arrived("2"); // what was there before
    // Shorter than the 900000 bytes before it, so a file that isn't cut would keep 100000 old
    // bytes at its end.
    EXPECT_EQ(send("3", 800'000), "completed");
    expect_arrived("3");
}

TEST_F(Transfers, WhereNothingCanBeRenamedOrRemovedOnlyTheFirstUploadLeavesACopy) {
    // The server's path is appended to this command and becomes $0 of the inner shell. The option
    // -P then refuses the requests named behind it.
    const support::SftpServer server(R"(exec sh -c 'exec "$0" -P rename,posix-rename,remove')");
    open_session("k", server.client);
    for (const std::string text : {"first", "second", "third"}) {
        put(here_ / "a", text);
        EXPECT_EQ(run(job(text, Upload, "a", ConflictPolicy::Overwrite, "k")), "completed");
        EXPECT_EQ(content_of(there_ / "a"), text);
    }
    // The copy beside the file can't be removed. Later uploads must do without a further one, or
    // the folder would grow with every save.
    EXPECT_EQ(entries_in(there_.path()), 2);
}

TEST_F(Transfers, AStallWhileTheOldFileItselfIsWrittenLeavesNothingBesideItForEver) {
    put(here_ / "a", noise(900'000));
    put(there_ / "a", "old");
    // With both kinds of rename refused, the copy can't take the name and the old file itself is
    // written.
    ScriptedSftpServer server([](SftpRequest& request) {
        const bool is_rename =
            request.type == PacketType::rename || request.subject() == "posix-rename@openssh.com";
        return is_rename ? std::optional(request.status(StatusCode::failure)) : std::nullopt;
    });
    open_session("m", server.client());
    const auto arrived = std::make_shared<tasks::Event>();
    const auto holding =
        app_.listen("sftp-job-progress-1", [=, before = 0ul, go_on = go_on_](const std::string& now) mutable {
            const auto sent = json::read<JobProgressPayload>(now).value().transferredBytes;
            // As long as the count rises, the first pass is running. The first event that doesn't
            // exceed the one before belongs to the second pass, and only there is the job held.
            if (sent >= std::exchange(before, sent))
                return;
            arrived->set();
            go_on->wait();
        });
    start(job("1", Upload, "a", ConflictPolicy::Overwrite, "m"));
    arrived->wait();
    // Reaches the limit for a stall while the job hangs in the middle of the old file.
    clock_.move_by(1s);
    EXPECT_EQ(outcome("1"), "failed: IO error: Transfer stalled: no progress for 1 seconds");
    // The damaged file and the finished copy. The copy is the only whole text on the server, so it
    // has to stay until the retry.
    EXPECT_EQ(entries_in(there_.path()), 2);
    go_on_->set();
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(there_ / "a") == noise(900'000));
    EXPECT_EQ(entries_in(there_.path()), 1);
}

TEST_P(EitherWay, ALostConnectionLeavesTheFileThatWasToBeReplaced) {
    // Large enough for the connection to be lost before all of it has arrived.
    put(from_ / "a", noise(40'000'000));
    put(to_ / "a", "old");
    start_and_lose_midway(job("1", way_, "a", ConflictPolicy::Overwrite));
    EXPECT_EQ(content_of(to_ / "a"), "old");

    ScriptedSftpServer again;
    open_session("new", again.client());
    EXPECT_EQ(run(job("2", way_, "a", ConflictPolicy::Overwrite, "new")), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content_of(from_ / "a"));
    EXPECT_EQ(entries_in(to_), 1);
    // Nothing between the compared ends of the half was asked for or sent again.
    for (const auto& request : again.requests(way_ == Upload ? PacketType::write : PacketType::read))
        EXPECT_FALSE(way_ == Upload ? offset_of(request) == 0 : offset_of(request) == 65'536);
    EXPECT_GT(stored("2").keptBytes, 0);
    // No more can be kept than the first job had counted as transferred.
    EXPECT_LE(stored("2").keptBytes, stored("1").transferredBytes);
}

// As where files are objects: each is written anew from its first byte to its last.
TEST_F(Transfers, AServerThatWritesOnInNoFileKeepsTheOldOneUntilALaterTry) {
    put(here_ / "a", noise(40'000'000));
    put(there_ / "a", "old");
    start_and_lose_midway(job("1", Upload, "a", ConflictPolicy::Overwrite));

    // For each open handle, the offset at which the next write has to begin.
    std::map<std::string, std::uint64_t> ends;
    ScriptedSftpServer anew([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type == PacketType::close)
            ends.erase(request.subject());
        if (request.type != PacketType::write)
            return ScriptedSftpServer::empty_what_is_opened(request);
        // The fields come in the order handle, offset, data, and every call takes the next one, so
        // these three lines can't change places.
        auto fields = request.fields();
        auto& end = ends[std::string(fields.text())];
        // Refuses a write that leaves a gap or goes back. Going on in the half begins behind
        // offset 0 and so fails, and only the retry, which starts at 0, gets through.
        if (fields.number<std::uint64_t>() != end)
            return request.status(StatusCode::failure);
        end += fields.text().size();
        return std::nullopt;
    });
    open_session("new", anew.client());
    EXPECT_EQ(run(job("2", Upload, "a", ConflictPolicy::Overwrite, "new")),
              "failed: IO error: The server's disk may be full");
    EXPECT_TRUE(content_of(there_ / "a") == "old");
    ASSERT_TRUE(queue_.retry_job("2"));
    EXPECT_EQ(outcome("2"), "completed");
    EXPECT_TRUE(content_of(there_ / "a") == noise(40'000'000));
    EXPECT_EQ(entries_in(there_.path()), 1);
}

TEST_F(Transfers, WhatALostDownloadHasLeftBesideAnOldFileGoesWithTheJob) {
    put(there_ / "a", noise(40'000'000));
    put(here_ / "a", "old");
    start_and_lose_midway(job("1", Download, "a", ConflictPolicy::Overwrite));
    // The old file and the half of the new one, which a later try could still use. Once the job is
    // cleared nobody would, so the half has to go with it.
    EXPECT_EQ(entries_in(here_.path()), 2);
    queue_.clear_finished_jobs("s");
    EXPECT_EQ(entries_in(here_.path()), 1);
    EXPECT_EQ(content_of(here_ / "a"), "old");
}

TEST_P(EitherWay, ALostConnectionFailsTheJobWithItsReason) {
    put(from_ / "a", noise(40'000'000));
    start_and_lose_midway(job("1", way_, "a"));

    const support::SftpServer again;
    open_session("new", again.client);
    // The destination holds only the half of job 1. The second job comes over another session and
    // has to complete it.
    EXPECT_EQ(run(job("2", way_, "a", ConflictPolicy::Overwrite, "new")), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content_of(from_ / "a"));
}

// As after a night: nothing but the half itself tells that it is one.
TEST_P(EitherWay, AHalfThatNobodyKnowsAnyMoreIsNotSkipped) {
    put(from_ / "a", noise(40'000'000), 1'000'000);
    start_and_lose_midway(job("1", way_, "a"));
    // Both files get another name, so nothing that was remembered about the old paths fits. Skip
    // has to see from the bytes alone that b is the beginning of its source.
    rename(from_ / "a", from_ / "b");
    rename(to_ / "a", to_ / "b");
    const auto half = file_size(to_ / "b");
    const support::SftpServer again;
    open_session("new", again.client);
    EXPECT_EQ(run(job("2", way_, "b", ConflictPolicy::Skip, "new")), "completed");
    EXPECT_TRUE(content_of(to_ / "b") == noise(40'000'000));
    // Every byte of the half counts as kept, although the job that sent it is unknown here.
    EXPECT_EQ(stored("2").keptBytes, half) << "all was sent again";
}

TEST_F(Transfers, WhatAnotherProgramIsFetchingTooIsWholeInTheEnd) {
    const auto content = noise(3'000'000);
    constexpr std::size_t half = 1'048'576;
    ScriptedSftpServer server([&, is_longer = false](SftpRequest& request) mutable -> std::optional<Bytes> {
        // exchange comes last in the condition, so the flag is set only by the first read behind
        // the half. Another program then appends 100000 bytes just where this download is about to
        // write.
        if (request.type == PacketType::read && offset_of(request) > half && !std::exchange(is_longer, true))
            std::ofstream(here_ / "a", std::ios::app) << content.substr(half, 100'000);
        return std::nullopt;
    });
    open_session("f", server.client());
    put(there_ / "a", content, 1'000'000);
    put(here_ / "a", content.substr(0, half));
    EXPECT_EQ(run(job("1", Download, "a", ConflictPolicy::Skip, "f")), "completed");
    // What was there at the start is kept. The appended bytes are written over with the same ones
    // at their own place, and nothing is doubled.
    EXPECT_EQ(stored("1").keptBytes, half);
    EXPECT_TRUE(content_of(here_ / "a") == content);
}

TEST_P(EitherWay, OnlyItsOwnHalfIsReplacedUnaskedAfterALostConnection) {
    put(from_ / "a", noise(40'000'000));
    start_and_lose_midway(job("1", way_, "a"));
    const support::SftpServer again;
    open_session("new", again.client);

    const auto half = content_of(to_ / "a");
    auto brought_by_hand_and_changed = noise(40'000'000);
    // Of full length and with one changed bit close to the end. Its beginning is equal to the
    // half, so a look at the start alone would take it for one.
    brought_by_hand_and_changed[39'900'000] ^= 1;
    for (const auto& others : {std::string("another's"), brought_by_hand_and_changed}) {
        put(to_ / "a", others);
        const auto id = std::to_string(others.size());
        EXPECT_EQ(run(job(id, way_, "a", {}, "new")), "conflict");
        EXPECT_TRUE(content_of(to_ / "a") == others);
    }
    put(to_ / "a", half);
    // The session gets another name for its server, and the half is known only for the first one.
    if (way_ == Upload) { // what another server has there isn't the half, even if it looks the same
        const support::SftpServer other;
        open_session("other", other.client, "other");
        EXPECT_EQ(run(job("of another", way_, "a", {}, "other")), "conflict");
    }
    // Without a policy any other file leads to a conflict. That none comes shows that the half was
    // recognised as the job's own.
    EXPECT_EQ(run(job("3", way_, "a", {}, "new")), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content_of(from_ / "a"));
}

TEST_F(Transfers, AFileThatTheServerMadeWhenTheConnectionWasLostIsNobodyElses) {
    put(here_ / "a", "text");
    ScriptedSftpServer breaking([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::open)
            return std::nullopt;
        // The server makes the file and dies before it can say so. The client can't know whether
        // the file exists, but it has to remember that it may be its own.
        put(there_ / "a", "");
        breaking.real.kill();
        return ScriptedSftpServer::silence;
    });
    open_session("b", breaking.client());
    EXPECT_EQ(run(job("1", Upload, "a", {}, "b")),
              "failed: IO error: Failed to create remote file: The connection to the server was lost");

    // Should velith end now, the note tells of this file, and not of those that arrive until then.
    const auto note = data_ / "new-files/latest";
    // Waits for a date without a fraction of a second, which a plain write would hardly leave.
    until([&] { return last_write_time(note).time_since_epoch() % 1s == 0s; });
    const auto noted = last_write_time(note);
    put(here_ / "b", "text");
    EXPECT_EQ(run(job("b", Upload, "b")), "completed");
    // The upload of b may change the note for a while. Afterwards its date has to be the earlier
    // one again, or the file a would no longer fit the time that the note tells.
    until([&] { return last_write_time(note) == noted; });

    // Skip would leave a file of somebody else. It fills this one because the failed job may have
    // made it.
    EXPECT_EQ(run(job("2", Upload, "a", ConflictPolicy::Skip)), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "text");
    until([&] { return !exists(note); });
}

// What becomes of a source and its half between a lost connection and the next try.
struct Meanwhile {
    // Becomes a part of the test's name, for which googletest takes only letters, digits and
    // underscores.
    const char* name;
    // Called when the first job has failed and before the next session is opened. half is the
    // destination, which holds what has arrived so far.
    std::function<void(const Path& source, const Path& half)> happen;
};

// Neither the size nor the time nor the end tells that the file is another one.
void change_first_byte(const Path& file) {
    // Opened for reading and writing, the file isn't emptied, as it would be for writing alone.
    // The stream is closed at the end of this statement, so its write can't change the date that
    // is set next.
    std::fstream(file, std::ios::in | std::ios::out) << "x";
    const timeval times[] = {{1'000'000, 0}, {1'000'000, 0}};
    ::utimes(file.c_str(), times);
}

// Combines both directions with the four events, which makes eight cases. Each begins with a half
// of 131072 bytes that the next job may use only if it still fits the source.
class NextTry : public Transfers,
                public testing::WithParamInterface<std::tuple<SftpTransferDirection, Meanwhile>> {};

INSTANTIATE_TEST_SUITE_P(
    Transfers, NextTry,
    testing::Combine(
        testing::Values(Upload, Download),
        testing::Values(Meanwhile{"SourceChanged", [](auto& source, auto&) { change_first_byte(source); }},
                        Meanwhile{"HalfChanged", [](auto&, auto& half) { change_first_byte(half); }},
                        Meanwhile{"HalfCutOff", [](auto&, auto& half) { resize_file(half, 100'000); }},
                        Meanwhile{"LongerFileInItsPlace",
                                  [](auto&, auto& half) { put(half, noise(12'000'000)); }})),
    [](const auto& info) {
        return case_name(std::get<0>(info.param)) + std::string(std::get<1>(info.param).name);
    });

TEST_P(NextTry, BringsTheSourceAsItIsNow) {
    const auto& [way, meanwhile] = GetParam();
    const auto from = source(way) / "a";
    const auto to = target(way) / "a";
    put(from, noise(10'000'000), 1'000'000);
    start_and_hold_midway(job("1", way, "a"));
    // Waits until exactly the first piece has arrived, so that cutting the half to 100000 bytes
    // really shortens it.
    until([&] { return exists(to) && file_size(to) == 131'072; });
    support::settle(*sessions_.get_active_sftp("s").value());
    server_.real.kill();
    // The server is gone before the job goes on, so the half can't grow any further.
    go_on_->set();
    ASSERT_EQ(outcome("1"), "failed: IO error: The connection to the server was lost");

    meanwhile.happen(from, to);
    const support::SftpServer again;
    open_session("new", again.client);
    EXPECT_EQ(run(job("2", way, "a", ConflictPolicy::Overwrite, "new")), "completed");
    // The source is read again here, because in one of the cases it is no longer what the first
    // job has sent.
    EXPECT_TRUE(content_of(to) == content_of(from));
}

TEST_F(Transfers, AFailedUploadGoesOnAtTheFirstByteThatTheServerHasNotConfirmed) {
    std::atomic<std::uint64_t> hole = 0;
    ScriptedSftpServer losing([&](SftpRequest& request) -> std::optional<Bytes> {
        // Swallows the first write at or behind 1000000 and lets the later ones through. The file
        // then has a gap, and its size reaches beyond bytes that never arrived.
        if (request.type != PacketType::write || hole > 0 || offset_of(request) < 1'000'000)
            return std::nullopt;
        hole = offset_of(request);
        return ScriptedSftpServer::silence;
    });
    // On a busy machine, the client would send short pieces, or none behind the hole.
    const auto client = losing.client(kept_clock());
    open_session("lost", client);
    put(here_ / "a", noise(10'000'000));
    start(job("1", Upload, "a", {}, "lost"));
    // Once the client knows the size, it has the answers to all earlier writes too.
    until([&] { return hole > 0 && client->lstat(there_ / "a")->size > hole; });
    losing.real.kill();
    ASSERT_EQ(outcome("1"), "failed: IO error: The connection to the server was lost");

    EXPECT_EQ(run(job("2", Upload, "a")), "completed");
    // The first write of the next job has to fill the hole, and not to append at the end.
    EXPECT_EQ(offset_of(server_.requests(PacketType::write).front()), hole);
    EXPECT_EQ(std::ranges::count(server_.requests(PacketType::read), 65'536, offset_of), 1) << "read twice";
    EXPECT_EQ(stored("2").transferredBytes, 10'000'000);
    EXPECT_TRUE(content_of(there_ / "a") == noise(10'000'000));
}

// A half was known at this path, but another file stands there by now. A job cancelled before its
// open has neither compared nor written anything, so it has no right to remove what it finds.
TEST_P(EitherWay, ACancelBeforeTheOpenLeavesWhatHasTakenTheHalfsPlace) {
    put(from_ / "a", noise(10'000'000));
    start_and_hold_midway(job("1", way_, "a"));
    server_.real.kill();
    go_on_->set();
    ASSERT_TRUE(outcome("1").starts_with("failed"));

    put(to_ / "a", "another's");
    HoldingServer again;
    open_session("new", again.client());
    again.hold(there_ / "a");
    start(job("2", way_, "a", ConflictPolicy::Overwrite, "new"));
    again.await_held(there_ / "a");
    ASSERT_TRUE(queue_.cancel_job("2"));
    again.release(there_ / "a");
    EXPECT_EQ(outcome("2"), "cancelled");
    EXPECT_EQ(content_of(to_ / "a"), "another's");
}

TEST_F(Transfers, AnUploadThatFailedOnAFullDiskIsWholeAfterARetry) {
    // Skip and OverwriteIfNewer could leave the half as a file that is there, and Rename could
    // look for another name. On a retry the half belongs to the job, which has to complete it
    // under its first name.
    for (const auto policy :
         {ConflictPolicy::OverwriteIfNewer, ConflictPolicy::Skip, ConflictPolicy::Rename}) {
        const auto name = case_name(policy);
        // The shell writes down its process number before exec, and the server keeps that number.
        // So the limit can be lifted later from outside while the connection stays.
        const support::SftpServer small(
            fmt::format("trap '' XFSZ; ulimit -S -f 200; echo $$ > {}/pid; exec", here_.path().native()));
        open_session(name, small.client);
        put(here_ / name, noise(300'000));
        EXPECT_EQ(run(job(name, Upload, name, policy, name)),
                  "failed: IO error: The server's disk may be full");
        // The limit counts blocks of 512 bytes, and 200 of them are 102400.
        EXPECT_EQ(file_size(there_ / name), 102'400);

        // Only the soft limit was lowered, with -S, and so it may be raised again.
        support::output_of("prlimit --fsize=unlimited --pid " + content_of(here_ / "pid"));
        ASSERT_TRUE(queue_.retry_job(name));
        EXPECT_EQ(outcome(name), "completed");
        EXPECT_TRUE(content_of(there_ / name) == noise(300'000)) << name;
    }
}

TEST_F(Transfers, OnAFullDiskAnUploadGetsTheOldFilesPlace) {
    // There is no room for a second file beside the old one, so the new text has to go into the
    // old file itself.
    const support::SftpServer server(support::SftpServerProcess::with_full_disk(there_.path()));
    open_session("f", server.client);
    put(here_ / "file", "new and longer");
    EXPECT_EQ(run(job("1", Upload, "file", ConflictPolicy::Overwrite, "f")), "completed");
    // Fetched over the same server, since its full disk need not be what this process sees at the
    // path.
    auto back = job("2", Download, "file", {}, "f");
    back.localPath = here_ / "back";
    EXPECT_EQ(run(back), "completed");
    EXPECT_EQ(content_of(here_ / "back"), "new and longer");
}

TEST_F(Transfers, ADownloadThatFailedOnAFullDiskIsWholeAfterARetry) {
    put(there_ / "a", noise(300'000));
    // Going over the limit sends a signal that ends the process by default. Ignored, it turns into
    // a failed write, which the job can report.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    ::getrlimit(RLIMIT_FSIZE, &usual);
    // The hard limit stays as it is, because a process without privileges can't raise it again
    // once it is lowered.
    const rlimit small{200'000, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    const auto failure = run(job("1", Download, "a", ConflictPolicy::Skip));
    ::setrlimit(RLIMIT_FSIZE, &usual);
    // Checked only after the usual limit is back, since the small one holds for everything that
    // this process writes.
    EXPECT_EQ(failure, "failed: IO error: File too large");
    // The half has to look older than its source, so that a later OverwriteIfNewer still sends the
    // file.
    EXPECT_LT(date_of(here_ / "a"), date_of(there_ / "a")) << "half a file would pass for the newer one";

    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(here_ / "a") == noise(300'000));
}

TEST_F(Transfers, AHalfThatCouldNotBeRemovedStaysTheJobsOwn) {
    ScriptedSftpServer keeping([](SftpRequest& request) -> std::optional<Bytes> {
        // The cancel can't take its half away. The job has to remember that the file is its own,
        // or the retry with Skip would leave it as somebody's.
        if (request.type == PacketType::remove)
            return request.status(StatusCode::permission_denied);
        return std::nullopt;
    });
    open_session("k", keeping.client());
    put(here_ / "a", noise(900'000));
    start_and_hold_midway(job("1", Upload, "a", ConflictPolicy::Skip, "k"));
    ASSERT_TRUE(queue_.cancel_job("1"));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(there_ / "a") == noise(900'000));
}

TEST_F(Transfers, AnUploadThatArrivesChangedIsRemoved) {
    ScriptedSftpServer changing([](SftpRequest& request) {
        // Changes one bit at the end of each write, which the server stores without complaint.
        // Only reading the copy back can show it.
        if (request.type == PacketType::write)
            request.packet.back() ^= 1;
        return std::nullopt;
    });
    open_session("c", changing.client());
    put(here_ / "a", "text");
    EXPECT_EQ(run(job("1", Upload, "a", {}, "c")), "failed: IO error: Hash mismatch after upload");
    EXPECT_FALSE(exists(there_ / "a"));

    // A program can have written into a file that was there before.
    put(here_ / "a", "text", 1'000'000);
    // The empty file is filled because it has its source's date. After the failed check it stays,
    // since the job didn't make it.
    put(there_ / "a", "", 1'000'000);
    EXPECT_TRUE(run(job("2", Upload, "a", ConflictPolicy::Skip, "c")).starts_with("failed"));
    EXPECT_TRUE(exists(there_ / "a"));
}

// A folder of the server can be mounted on this computer, whose looks at a file may be some seconds old.
TEST_P(EitherWay, AFileThatIsItsOwnDestinationIsNotEmptied) {
    ScriptedSftpServer late([](SftpRequest& request) -> std::optional<Bytes> {
        // Says the same about every path, whatever has been written meanwhile. Size and date
        // therefore can't tell that source and destination are one file.
        if (request.type == PacketType::stat || request.type == PacketType::lstat)
            return request.answer(PacketType::attributes,
                                  Attributes{.size = 4, .permissions = S_IFREG | 0644, .times = {{1, 1}}});
        return std::nullopt;
    });
    open_session("late", late.client());
    put(there_ / "a", "text");
    create_hard_link(there_ / "a", there_ / "b"); // so that the file itself is written
    auto onto_itself = job("1", way_, "a", ConflictPolicy::Overwrite, "late");
    // Both ends now name the same file, once directly and once through the server. Emptying the
    // destination would empty the source.
    onto_itself.localPath = onto_itself.remotePath;
    EXPECT_EQ(run(onto_itself), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "text");
}

TEST_F(Transfers, WhatSomebodySavesJustAfterAnUploadStays) {
    ScriptedSftpServer busy([&, is_saved = false](SftpRequest& request) mutable {
        // The first read belongs to the check of the copy, so the colleague saves after the last
        // write and before the comparison.
        if (request.type == PacketType::read && !std::exchange(is_saved, true))
            put(there_ / "a", "a colleague's");
        return request.subject().ends_with(".tmp") // so that the old file itself is written
                   ? std::optional(request.status(StatusCode::permission_denied))
                   : std::nullopt;
    });
    open_session("b", busy.client());
    put(there_ / "a", "old");
    put(here_ / "a", "new");
    EXPECT_EQ(run(job("1", Upload, "a", ConflictPolicy::Overwrite, "b")),
              "failed: IO error: Failed to write the whole file: Failed to check the copy: the server's file "
              "is not "
              "what was sent. Somebody may have changed it meanwhile");
    // The check finds other bytes than were sent. They have to stay, because they may be a newer
    // text and not a damaged copy.
    EXPECT_EQ(content_of(there_ / "a"), "a colleague's");
}

TEST_F(Transfers, AnUploadIsNotComparedBeyondItsEnd) {
    std::atomic<std::uint64_t> asked = 0;
    ScriptedSftpServer endless([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::read)
            return std::nullopt;
        auto fields = request.fields();
        fields.string(); // the handle
        const auto offset = fields.number<std::uint64_t>();
        const auto length = fields.number<std::uint32_t>();
        // Adds up what the client asks for and not what it gets, since asking for too much is what
        // this is about.
        asked += length;
        // Only here would the file end. A client that read until the end would fetch 500 million
        // bytes to check an upload of 4.
        if (offset > 500'000'000)
            return request.status(StatusCode::end_of_file);
        return request.answer(PacketType::data, std::string_view(std::string(length, 'x')));
    });
    open_session("e", endless.client());
    put(here_ / "a", "text");
    EXPECT_EQ(run(job("1", Upload, "a", {}, "e")), "failed: IO error: Hash mismatch after upload");
    EXPECT_LT(asked, 100'000'000);
}

TEST_F(Transfers, AnUploadWhoseCloseIsRefusedIsNotDone) {
    std::atomic<bool> is_full = true;
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        // Some servers store the bytes only when the file is closed, so a refusal there means that
        // the content may be lost although the writes were confirmed.
        if (is_full && request.type == PacketType::close)
            return request.status(StatusCode::failure, "Disk quota exceeded");
        return std::nullopt;
    });
    open_session("f", server.client());
    put(here_ / "a", "text");
    EXPECT_EQ(run(job("1", Upload, "a", ConflictPolicy::Skip, "f")), "failed: IO error: Disk quota exceeded");

    // A beginning of "text", as it may be left after the failed close. Skip has to complete it,
    // since it comes from this very job.
    put(there_ / "a", "te"); // what the drive has kept
    is_full = false;
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "text");
}

// As where customers leave their orders.
TEST_F(Transfers, AFileIsDoneOnAServerThatLetsNobodyReadIt) {
    const support::SftpServer reads_nothing(R"(exec sh -c 'exec "$0" -P read')");
    open_session("reads nothing", reads_nothing.client);
    ScriptedSftpServer opens_nothing([&](SftpRequest& request) -> std::optional<Bytes> {
        auto fields = request.fields();
        // Flags of exactly 1 mean reading and nothing else. Opens for writing go through, so only
        // the check of the copy is hindered.
        const bool is_to_read =
            request.type == PacketType::open && !fields.text().empty() && fields.number<std::uint32_t>() == 1;
        return is_to_read ? std::optional(request.status(StatusCode::permission_denied)) : std::nullopt;
    });
    open_session("opens nothing", opens_nothing.client());
    // The first server lets a file be opened but not read, and the second refuses the open
    // already. In both cases the check is impossible, and that must not fail an upload whose
    // writes were confirmed.
    for (const std::string server : {"reads nothing", "opens nothing"}) {
        put(here_ / server, noise(300'000));
        EXPECT_EQ(run(job(server, Upload, server, {}, server)), "completed");
        put(here_ / server, "new");
        EXPECT_EQ(run(job(server + "2", Upload, server, ConflictPolicy::Overwrite, server)), "completed");
        EXPECT_EQ(content_of(there_ / server), "new");
    }
}

// As where a program takes up each order as soon as it is whole.
TEST_F(Transfers, AFileIsDoneThoughSomebodyFetchesItAtOnce) {
    for (const std::size_t size : {4, 300'000}) {
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            if (request.type == PacketType::close && exists(there_ / "a")) {
                (void)support::comes_true([&] { return server.real.open_below(there_.path()) == 2; });
                rename(there_ / "a", there_ / "fetched");
            }
            return std::nullopt;
        });
        const auto id = std::to_string(size);
        open_session(id, server.client());
        put(here_ / "a", noise(size));
        // When the job is about to finish, its name leads nowhere any more. That isn't a failure,
        // because the whole file has arrived.
        EXPECT_EQ(run(job(id, Upload, "a", {}, id)), "completed");
        EXPECT_TRUE(content_of(there_ / "fetched") == noise(size));
    }
}

// It looks like one that a power cut has emptied.
TEST_F(Transfers, ANewLogStaysWithTheProgramThatHoldsItOpen) {
    const support::SftpServer as_nobody(support::SftpServerProcess::as_nobody);
    open_session("nobody", as_nobody.client);
    // Lets the account nobody make files here, so it could replace the log by a new file. That it
    // can't write into the log must not lead it to do so.
    permissions(there_.path(), std::filesystem::perms::all);
    for (const std::string session : {"s", "nobody"}) {
        put(here_ / session, "old", 1'000'000);
        put(there_ / session, "", 1'000'000);
        // Bound to the file and not to the name. If the upload put another file there, what the
        // program writes later would go to the removed one.
        std::ofstream log(there_ / session, std::ios::app);
        EXPECT_EQ(run(job(session, Upload, session, ConflictPolicy::Skip, session)), "completed");
        log << "new" << std::flush;
        // On the first server the log itself is filled and the program appends behind "old". As
        // nobody the job leaves the log alone, and only the program's text is in it.
        EXPECT_EQ(content_of(there_ / session), session == "s" ? "oldnew" : "new");
    }
}

TEST_F(Transfers, ACancelWhileTheCopyIsCheckedLeavesTheWholeFile) {
    ScriptedSftpServer cancelling([&](SftpRequest& request) {
        // The first read comes from the check, when all bytes are already there. The cancel ends
        // the job but has no half to remove.
        if (request.type == PacketType::read)
            (void)queue_.cancel_job("1");
        return std::nullopt;
    });
    open_session("c", cancelling.client());
    put(here_ / "a", noise(300'000));
    EXPECT_EQ(run(job("1", Upload, "a", {}, "c")), "cancelled");
    EXPECT_TRUE(content_of(there_ / "a") == noise(300'000));
}

// Where the connection is lost every few minutes, no large copy is read back in one go.
TEST_F(Transfers, TheCheckOfACopyGoesOnWhereTheConnectionWasLostUnlessTheCopyHasChanged) {
    for (const std::string name : {"same", "changed"}) {
        ScriptedSftpServer losing([](SftpRequest& request) {
            // The check gets no answer from 5000000 on, so it stops at a known place while the
            // connection still seems to be there.
            const bool is_lost = request.type == PacketType::read && offset_of(request) >= 5'000'000;
            return is_lost ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
        });
        open_session(name, losing.client(kept_clock()));
        put(here_ / name, noise(10'000'000), 1'000'000);
        put(there_ / name, "old");
        start(job(name, Upload, name, ConflictPolicy::Overwrite, name));
        // Waits until the progress of the check is stored, because the next job goes on from that
        // number.
        until([&] { return stored(name).checkedBytes > 4'000'000; });
        losing.real.kill();
        ASSERT_EQ(outcome(name), "failed: IO error: The connection to the server was lost");
        EXPECT_EQ(content_of(there_ / name), "old");
        // Changes a byte at 1000000, in the part that was already checked. Going on from the
        // stored place would miss it.
        if (name == "changed")
            for (const auto& entry : std::filesystem::directory_iterator(there_.path()))
                if (entry.path().extension() == ".tmp")
                    std::fstream(entry.path(), std::ios::in | std::ios::out).seekp(1'000'000) << "x";

        ScriptedSftpServer again;
        const auto next = "after " + name;
        open_session(next, again.client());
        EXPECT_EQ(run(job(next, Upload, name, ConflictPolicy::Overwrite, next)), "completed");
        EXPECT_TRUE(content_of(there_ / name) == noise(10'000'000));
        // Some reads near the start are allowed. Those between 100000 and 4000000 show whether the
        // part that was checked before is read again, which has to happen only for the changed
        // copy.
        const auto is_read_anew = std::ranges::any_of(again.requests(PacketType::read), [](auto& request) {
            return offset_of(request) > 100'000 && offset_of(request) < 4'000'000;
        });
        EXPECT_EQ(is_read_anew, name == "changed");
    }
}

TEST_F(Transfers, AFileThatTheCheckCouldNotSeeIsNotReplaced) {
    ScriptedSftpServer blind([asked = false](SftpRequest& request) mutable -> std::optional<Bytes> {
        // Fails just the first look, so the client doesn't know that a file is there. A later step
        // has to notice the old file before it is replaced, and ask.
        if (request.type == PacketType::lstat && !std::exchange(asked, true))
            return request.status(StatusCode::failure);
        return std::nullopt;
    });
    open_session("b", blind.client());
    put(here_ / "a", "new");
    put(there_ / "a", "old");
    EXPECT_EQ(run(job("1", Upload, "a", {}, "b")), "conflict");
    EXPECT_EQ(content_of(there_ / "a"), "old");
}

// An open without an answer may still make or empty the file later. The retry may take what it
// finds for its own only if the first try had seen the destination before.
TEST_F(Transfers, AnOpenThatWasAnsweredTooLateCountsOnlyWhereTheDestinationWasKnown) {
    const struct {
        std::string name;
        // Empty where no file is there. With 2h the old file is older than the source and may be
        // replaced, and with 0h it is newer and has to stay.
        std::optional<std::chrono::hours> age_there; // the source is one hour old
        std::vector<PacketType> late;
        std::string in_the_end;
    } cases[] = {
        {"made", {}, {PacketType::open}, "new"},
        {"emptied", 2h, {PacketType::open}, "new"},
        {"unknown", 0h, {PacketType::lstat, PacketType::open}, "old"},
    };

    for (const auto& [name, age_there, late, in_the_end] : cases) {
        put(here_ / name, "new", std::time(nullptr) - 3600);
        if (age_there)
            put(there_ / name, "old", std::time(nullptr) - age_there->count() * 3600);
        std::atomic<bool> is_slow = true;
        ScriptedSftpServer slow([&](SftpRequest& request) {
            // Holds back only the kinds named for this case. For "unknown" the look at the
            // destination is lost as well, so the job has learned nothing about it.
            const bool holds = is_slow && std::ranges::count(late, request.type);
            return holds ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
        });
        auto& requests_clock = kept_clock();
        open_session(name, slow.client(requests_clock));
        start(job(name, Upload, name, ConflictPolicy::OverwriteIfNewer, name));
        slow.await(late.front());
        let_requests_time_out(requests_clock, name);
        EXPECT_EQ(outcome(name),
                  "failed: IO error: Failed to create remote file: The host stopped responding");

        is_slow = false;
        // The server gets the opens after the client has given up on them, and their effects come
        // before the retry.
        for (const auto& open : slow.requests(PacketType::open))
            slow.pass_on(open);
        ASSERT_TRUE(queue_.retry_job(name));
        EXPECT_EQ(outcome(name), "completed");
        EXPECT_EQ(content_of(there_ / name), in_the_end) << name;
    }
}

TEST_F(Transfers, AGapInTheNetworkHoldsAJobUpUntilSomebodyCancelsIt) {
    // As long as the server can be taken for cut off and not for dead, the job waits. It ends when
    // the answers come or when somebody cancels it.
    for (const bool is_cancelled : {false, true}) {
        const std::string name = is_cancelled ? "cancelled" : "completed";
        auto& requests_clock = kept_clock();
        ScriptedSftpServer silent([](SftpRequest& request) {
            return request.type == PacketType::read ? std::optional(ScriptedSftpServer::silence)
                                                    : std::nullopt;
        });
        const auto client = silent.client(requests_clock);
        // The moment is captured once and stays, as if nothing had come from the server since
        // then.
        client->set_last_heard([heard = requests_clock.monotonic()] { return std::optional(heard); });
        open_session(name, client);
        put(there_ / name, "text");
        start(job(name, Download, name, {}, name));
        silent.await(PacketType::read, 2);
        for (int i = 0; i < 10; ++i) {
            requests_clock.move_by(10s);
            // Ten steps make 9 seconds in all, which is far more than one second. The job has to
            // count as running all the same, because no single step reaches the limit.
            clock_.move_by(900ms); // just below the limit for a stall
            // Real time for the threads to notice the moved clocks, which they can't do while the
            // test runs straight on.
            std::this_thread::sleep_for(250ms);
        }
        EXPECT_EQ(stored(name).status, Running);
        if (is_cancelled)
            ASSERT_TRUE(queue_.cancel_job(name));
        else
            for (const auto& request : silent.requests(PacketType::read))
                silent.pass_on(request);
        EXPECT_EQ(outcome(name), name);
        EXPECT_EQ(content_of(here_ / name), is_cancelled ? "(missing)" : "text");
    }
}

TEST_F(Transfers, AServerThatIsGoneHoldsUpOthersNoLongerThanAStall) {
    auto& requests_clock = kept_clock();
    std::atomic<bool> is_gone = false;
    ScriptedSftpServer server(
        [&](SftpRequest&) { return is_gone ? std::optional(ScriptedSftpServer::silence) : std::nullopt; });
    const auto client = server.client(requests_clock);
    client->set_last_heard([heard = requests_clock.monotonic()] { return std::optional(heard); });
    open_session("gone", client);
    // Two large uploads are under way on the server that is about to vanish, and the job on the
    // other session has to wait for them.
    for (const std::string name : {"1", "2"}) {
        put(here_ / name, noise(40'000'000));
        start_and_hold_midway(job(name, Upload, name, {}, "gone"));
    }
    put(here_ / "other", "text");
    start(job("other", Upload, "other"));
    is_gone = true;
    go_on_->set();
    until([&] {
        // Both clocks move on together until one of the two has failed and made room for the
        // waiting job.
        requests_clock.move_by(10s);
        clock_.move_by(400ms); // below the limit for a stall
        std::this_thread::sleep_for(250ms);
        return stored("other").status == Completed;
    });

    // Which of the two ends first isn't fixed, so the one that is no longer running is looked up.
    const std::string ended = stored("1").status == Running ? "2" : "1";
    EXPECT_EQ(outcome(ended), "failed: IO error: The host stopped responding");
    EXPECT_EQ(run(job("again", Upload, ended)), "completed");
    // The half from the lost server is used over the other session, since both lead to the same
    // folder.
    EXPECT_GT(stored("again").keptBytes, 0);
    EXPECT_TRUE(content_of(there_ / ended) == noise(40'000'000));
}

// As where files lie on a slow network drive: the server brings a file there as it closes it, and answers
// nothing else meanwhile.
TEST_F(Transfers, LargeUploadsWaitUntilAFileIsClosed) {
    // Guards held and is_closed, which the server's script and the test both use.
    std::mutex mutex;
    std::vector<SftpRequest> held;
    bool is_closed = false;
    ScriptedSftpServer slow([&](SftpRequest& request) -> std::optional<Bytes> {
        const std::lock_guard lock(mutex);
        // From the first close on every request is kept, including the writes of the other job,
        // until the test says that the file is closed.
        if (is_closed || (held.empty() && request.type != PacketType::close))
            return std::nullopt;
        held.push_back(request);
        return ScriptedSftpServer::silence;
    });
    auto& requests_clock = kept_clock();
    const auto client = slow.client(requests_clock);
    // The last sign is 10 seconds old at whatever time it is asked for, so the connection keeps
    // looking quiet but not newly dead.
    client->set_last_heard([&] { return std::optional(requests_clock.monotonic() - 10s); });
    open_session("slow", client);
    for (const auto* name : {"a", "b"}) {
        put(here_ / name, noise(900'000));
        put(there_ / name, "old");
    }
    // b has to stand midway before a runs into its close. So one job waits for the close itself
    // and the other for writes behind it.
    start_and_hold_midway(job("b", Upload, "b", ConflictPolicy::Overwrite, "slow"));
    start(job("a", Upload, "a", ConflictPolicy::Overwrite, "slow"));
    slow.await(PacketType::close);
    go_on_->set();
    for (int i = 0; i < 10; ++i) {
        requests_clock.move_by(10s);
        clock_.move_by(900ms); // just below the limit for a stall
        std::this_thread::sleep_for(250ms);
    }
    for (const auto* name : {"a", "b"})
        EXPECT_EQ(stored(name).status, Running);
    // Taken before the flag is set, so that no new request can overtake the held ones. They are
    // passed on in the order in which they came.
    std::unique_lock lock(mutex);
    is_closed = true;
    for (const auto& request : held)
        slow.pass_on(request);
    // Released before the outcomes are awaited, because the script needs the mutex for each
    // further request of the two jobs.
    lock.unlock();
    for (const std::string name : {"a", "b"}) {
        EXPECT_EQ(outcome(name), "completed");
        EXPECT_TRUE(content_of(there_ / name) == noise(900'000));
    }
}

TEST_F(Transfers, AServerThatFallsSilentFailsTheJob) {
    auto& requests_clock = kept_clock();
    ScriptedSftpServer silent([](SftpRequest& request) {
        return request.type == PacketType::read ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
    });
    open_session("q", silent.client(requests_clock));
    put(there_ / "a", "text");
    start(job("1", Download, "a", {}, "q"));
    // The read has to be at the server before the clock moves, or there would be no request whose
    // time could run out.
    silent.await(PacketType::read);
    let_requests_time_out(requests_clock, "1");
    EXPECT_EQ(outcome("1"), "failed: IO error: The host stopped responding");
}

} // namespace velith::sftp
