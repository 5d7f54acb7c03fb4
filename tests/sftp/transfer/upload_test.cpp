/*
 * Checks what only uploads have to cope with: servers that lack or refuse operations, saves that
 * must not overwrite somebody else's, sources that change under way, and the comparison of the
 * copy with what was sent. Scripts see each request before the real server: nullopt passes it on,
 * a packet answers in its place, and silence leaves it open. A case acts at a known point either
 * through start_and_hold_midway or from inside such a script. Through on_upload a test plays the
 * program that saves files: it hands out the stamp it expects on the server and a callback for the
 * result.
 */
#include "transfers.h"

namespace velith::sftp {

using support::ScriptedSftpServer;
using support::SftpRequest;

TEST_F(Transfers, AServerThatSetsNothingOfAnOpenFileGetsItsFilesAllTheSame) {
    // Makes a script that gives one type of request a fixed answer and lets the others through.
    const auto answer_to = [](PacketType type, StatusCode code) {
        return [=](SftpRequest& request) {
            return request.type == type ? std::optional(request.status(code)) : std::nullopt;
        };
    };
    // As where no files lie behind it: it doesn't write on in an old one.
    const auto replaces_only = [](SftpRequest& request) -> std::optional<Bytes> {
        constexpr std::uint32_t write = 2, truncate_or_exclusive = 16 | 32;
        auto fields = request.fields();
        if (request.type == PacketType::readlink || request.type == PacketType::fsetstat)
            return request.status(StatusCode::unsupported);
        // Reading the path also moves on to the flags behind it, so this check has to come before
        // them.
        if (request.type != PacketType::open || fields.text().empty())
            return std::nullopt;
        const auto flags = fields.number<std::uint32_t>();
        // Opening to write is refused unless the file is emptied or must be new: flags 2 | 8 are
        // refused, 2 | 8 | 16 pass.
        return flags & write && !(flags & truncate_or_exclusive)
                   ? std::optional(request.status(StatusCode::unsupported))
                   : std::nullopt;
    };
    // Refuses to open anything for reading while something is open for writing, as if a file
    // appeared only once it is closed. One flag serves for all files, and any close resets it,
    // which is enough for one job at a time.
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
        // Shorter than the first text, so that a rest of it would show: written over without a
        // cut, the file would read "shortg text".
        put(here_ / name, "short", 1'000'001);
        const auto again = std::string(name) + " again";
        EXPECT_EQ(run(job(again, Upload, name, ConflictPolicy::Overwrite, name)), "completed");
        EXPECT_EQ(content_of(there_ / name), "short");
    }
}

TEST_F(Transfers, WhatAnotherProgramHasSavedIsNewOnTheServer) {
    std::uint64_t size_after = 0;
    // Jobs with such a callback count as saves of another program, and ended hears what has
    // arrived.
    queue_.on_upload([&](const TransferJob&) {
        return SaveUpload{.ended = [&](auto& uploaded) { size_after = uploaded.value().size; }};
    });
    put(here_ / "a", "saved by a slow clock", 1'000'000);
    EXPECT_EQ(run(job("1", Upload, "a")), "completed");
    // A save gets the present time and not the source's date of 1'000'000, or it would look old on
    // the server. The minute leaves room for the run.
    EXPECT_GT(date_of(there_ / "a"), std::time(nullptr) - 60);

    // In a folder that the user may enter but not read, the new file is still known.
    const support::SftpServer other(support::SftpServerProcess::as_nobody);
    // For another user, 0666 allows writing this file, while 0711 allows entering the folder but
    // neither listing it nor creating a file in it.
    open_session("n", other.client);
    ::chmod((there_ / "a").c_str(), 0666);
    ::chmod(there_.path().c_str(), 0711);
    put(here_ / "a", "saved again");
    EXPECT_EQ(run(job("2", Upload, "a", ConflictPolicy::Overwrite, "n")), "completed");
    // The length of "saved again".
    EXPECT_EQ(size_after, 11u);

    // The next save must not take what a colleague saves right after this one for its own.
    ScriptedSftpServer busy([&](SftpRequest& request) -> std::optional<Bytes> {
        auto fields = request.fields();
        if (request.type != PacketType::extended || fields.text() != "posix-rename@openssh.com")
            return std::nullopt;
        // Read in a statement of its own, because the order in which a call evaluates its
        // arguments isn't fixed.
        const Path from = fields.text();
        rename(from, Path(fields.text()));
        put(there_ / "a", "of a colleague");
        return request.status(StatusCode::ok);
    });
    open_session("b", busy.client());
    put(here_ / "a", "mine");
    EXPECT_EQ(run(job("3", Upload, "a", ConflictPolicy::Overwrite, "b")), "completed");
    until([&] { return content_of(there_ / "a") == "of a colleague"; });
    // The size must be that of "mine", though the 14 bytes of the colleague may already stand
    // there.
    EXPECT_EQ(size_after, 4u);
}

TEST_F(Transfers, ASaveFailsWhereAColleagueHasSavedMeanwhile) {
    queue_.on_upload([](const TransferJob&) {
        // The save builds on "old", which is there at the start and gone when it is to be
        // replaced. The callback must stay silent, as nothing was written into the file itself.
        return SaveUpload{Stamp::of(as_bytes("old")), [](auto&) { ADD_FAILURE(); }};
    });
    put(here_ / "a", noise(900'000));
    put(there_ / "a", "old", 1000);
    start_and_hold_midway(job("1", Upload, "a", ConflictPolicy::Overwrite));
    // Comes while the job stands midway, so a look at the destination before the sending can't
    // notice it.
    put(there_ / "a", "of a colleague");
    go_on_->set();
    EXPECT_EQ(outcome("1"),
              "failed: IO error: Failed to replace the old file: somebody has changed it meanwhile");
    EXPECT_EQ(content_of(there_ / "a"), "of a colleague");
}

// A program on the server can count up a number right after each save, which changes neither size nor time.
TEST_F(Transfers, ASaveReplacesNothingThatWasWrittenInTheSecondOfTheLastOne) {
    std::optional<Stamp> stamp;
    queue_.on_upload([&](const TransferJob&) {
        // Each save starts from the stamp that the last one left; the first has none.
        return SaveUpload{stamp, [&](auto& uploaded) { stamp = uploaded.value(); }};
    });
    put(here_ / "a", "serial 1, mine");
    // There is no policy, so it is the stamp that lets a save replace the file without a question.
    const auto save = [&](const std::string& id) { return run(job(id, Upload, "a")); };
    EXPECT_EQ(save("first"), "completed");
    EXPECT_EQ(save("the same again"), "completed");
    const auto second = date_of(there_ / "a");
    // Same length and same second as the save before, so that only the content tells the
    // difference.
    put(there_ / "a", "serial 2, mine", second);
    put(here_ / "a", "serial 1, more");
    EXPECT_EQ(save("next"),
              "failed: IO error: Failed to replace the old file: somebody has changed it meanwhile");
    EXPECT_EQ(content_of(there_ / "a"), "serial 2, mine");
    // With the content of the last save back in place its stamp fits again, and the next save goes
    // through.
    put(there_ / "a", "serial 1, mine", second);
    EXPECT_EQ(save("last"), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "serial 1, more");
}

// Only after half a save may the next one replace what is there without a question.
TEST_F(Transfers, ASaveThatFailsIsToldAsHalfOnlyWhereTheOldFileItselfWasWritten) {
    int halves = 0;
    queue_.on_upload([&](const TransferJob&) {
        // A success would add 100, so it can't pass for a half.
        return SaveUpload{.ended = [&](auto& uploaded) { halves += uploaded ? 100 : 1; }};
    });
    bool takes_new_files = true;
    // No write ever succeeds here. Whether a temporary file can be made at all depends on the
    // round.
    ScriptedSftpServer full([&](SftpRequest& request) {
        const bool is_refused =
            request.type == PacketType::write || (request.subject().ends_with(".tmp") && !takes_new_files);
        return is_refused ? std::optional(request.status(StatusCode::failure)) : std::nullopt;
    });
    open_session("f", full.client());
    for (const std::size_t size : {900'000, 10, 3}) {
        // With 900'000 and 10 bytes the failure hits a temporary file, and halves stays 0. With 3
        // bytes that file is refused, so the upload turns to the old one itself, and halves
        // becomes 1.
        takes_new_files = size > 3;
        put(there_ / "a", "old");
        put(here_ / "a", noise(size));
        const auto id = std::to_string(size);
        EXPECT_EQ(run(job(id, Upload, "a", ConflictPolicy::Overwrite, "f")),
                  takes_new_files
                      ? "failed: IO error: The server's disk may be full"
                      : "failed: IO error: Failed to write the whole file: The server's disk may be full");
        // Holds in the last round too, because the server has refused each write.
        EXPECT_EQ(content_of(there_ / "a"), "old");
        EXPECT_EQ(halves, takes_new_files ? 0 : 1);
    }
}

TEST_F(Transfers, AFileThatIsWrittenAnewWhileItIsSentReplacesNothing) {
    put(here_ / "a", noise(900'000));
    put(there_ / "a", "old");
    start_and_hold_midway(job("1", Upload, "a", ConflictPolicy::Overwrite));
    // The source shrinks from 900'000 bytes to 3 while its first piece is already sent.
    put(here_ / "a", "new");
    go_on_->set();
    EXPECT_EQ(outcome("1"), "failed: IO error: The file was changed while it was sent. Try again");
    EXPECT_EQ(content_of(there_ / "a"), "old");
    // The retry reads the source from its beginning, so the text written meanwhile arrives whole.
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "new");
}

TEST_F(Transfers, AMixtureOfTwoSavesReplacesNothing) {
    queue_.on_upload([](const TransferJob&) { return SaveUpload{.ended = [](auto&) { ADD_FAILURE(); }}; });
    put(here_ / "a", noise(900'000), 1000); // else both may have the same time
    put(there_ / "a", "old");
    start_and_hold_midway(job("1", Upload, "a", ConflictPolicy::Overwrite));
    // As long as before, so that the size gives nothing away and the later date has to.
    put(here_ / "a", std::string(900'000, 'x'));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "failed: IO error: The file was changed while it was sent. Try again");
    // The copy that holds the mixture is removed as well.
    EXPECT_EQ(entries_in(there_.path()), 1);
    EXPECT_EQ(content_of(there_ / "a"), "old");
}

TEST_F(Transfers, AMountedFileIsOverwrittenItselfAndThenNobodyStopsTheJob) {
    put(there_ / "a", "hidden by the mount");
    // A mount point can't be replaced by a rename, so the content has to go into the file itself.
    const support::SftpServer server(support::SftpServerProcess::with_mounted(there_ / "a"));
    open_session("m", server.client);
    const auto send = [&](const std::string& id, std::size_t size) {
        put(here_ / "a", noise(size));
        return run(job(id, Upload, "a", ConflictPolicy::Overwrite, "m"));
    };
    // Fetches the file back through the same session, as this server is the one that sees what is
    // mounted. The single entry shows that no temporary copy stays behind.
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
        // A count that falls marks the moment when the job begins again, now on the old file
        // itself. exchange keeps the latest count for the next event: after 900000 a 131072 leads
        // to both calls, and the 262144 that follows to none.
        if (now < std::exchange(before, now))
            for (const std::string action : {"pause", "cancel"})
                refusals.push_back(call(fmt::format("sftp_{}_job", action), {{"jobId", "1"}}));
    });
    EXPECT_EQ(send("1", 900'000), "completed");
    const std::string reason =
        "The old file itself is being written. If that stopped half-way, the file would be damaged.";
    // Exactly one refusal of each kind, so the count has fallen only once.
    EXPECT_EQ(refusals, (Texts{"Failed to pause job: Invalid input: " + reason,
                               "Failed to cancel job: Invalid input: " + reason}));
    // The refused calls must leave no trace in the job's status.
    EXPECT_EQ(heard_statuses("1"), (Texts{"running", "completed"}));
    expect_arrived("1");

    const auto too_large = "failed: IO error: Failed to write content: The server's disk may be full";
    EXPECT_EQ(send("2", 2'000'000), too_large);
    // The retry must fail in the same way, so the first failure hasn't damaged anything that it
    // builds on.
    ASSERT_TRUE(queue_.retry_job("2"));
    EXPECT_EQ(outcome("2"), too_large);
    // Makes the first upload's content again, as noise depends only on the size, to compare it
    // with what the server still has.
    put(here_ / "a", noise(900'000));
    expect_arrived("2"); // what was there before
    EXPECT_EQ(send("3", 800'000), "completed");
    expect_arrived("3");
}

TEST_F(Transfers, WhereNothingCanBeRenamedOrRemovedOnlyTheFirstUploadLeavesACopy) {
    // Option -P of sftp-server names the requests it refuses. Without these three, a temporary
    // file can neither be moved into place nor taken away.
    const support::SftpServer server(R"(exec sh -c 'exec "$0" -P rename,posix-rename,remove')");
    open_session("k", server.client);
    for (const std::string text : {"first", "second", "third"}) {
        put(here_ / "a", text);
        EXPECT_EQ(run(job(text, Upload, "a", ConflictPolicy::Overwrite, "k")), "completed");
        EXPECT_EQ(content_of(there_ / "a"), text);
    }
    // The file and the one copy that couldn't be removed. If each upload left a copy, there would
    // be four.
    EXPECT_EQ(entries_in(there_.path()), 2);
}

TEST_F(Transfers, OnAFullDiskAnUploadGetsTheOldFilesPlace) {
    // There is no room for a second file beside the old one, so the upload can't put a finished
    // copy in its place.
    const support::SftpServer server(support::SftpServerProcess::with_full_disk(there_.path()));
    open_session("f", server.client);
    put(here_ / "file", "new and longer");
    EXPECT_EQ(run(job("1", Upload, "file", ConflictPolicy::Overwrite, "f")), "completed");
    // The result is fetched through the server and compared on this side, under another name so
    // that the source stays.
    auto back = job("2", Download, "file", {}, "f");
    back.localPath = here_ / "back";
    EXPECT_EQ(run(back), "completed");
    EXPECT_EQ(content_of(here_ / "back"), "new and longer");
}

TEST_F(Transfers, AnUploadThatArrivesChangedIsRemoved) {
    ScriptedSftpServer changing([](SftpRequest& request) {
        // The data is the last part of a write request, so this changes one bit of its last byte:
        // "text" is stored as "texu", and only a comparison afterwards can notice.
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
    // This file was there before the job, so the job may fail but must not remove it.
    put(there_ / "a", "", 1'000'000);
    EXPECT_TRUE(run(job("2", Upload, "a", ConflictPolicy::Skip, "c")).starts_with("failed"));
    EXPECT_TRUE(exists(there_ / "a"));
}

TEST_F(Transfers, WhatSomebodySavesJustAfterAnUploadStays) {
    ScriptedSftpServer busy([&, is_saved = false](SftpRequest& request) mutable {
        // The upload itself only writes, so the first read belongs to the check of the copy. The
        // colleague's save lands just before that read is answered, and exchange sees to it that
        // it happens once.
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
    EXPECT_EQ(content_of(there_ / "a"), "a colleague's");
}

TEST_F(Transfers, AnUploadIsNotComparedBeyondItsEnd) {
    // Adds up the bytes that the client asks for, whether or not it needs them.
    std::atomic<std::uint64_t> asked = 0;
    ScriptedSftpServer endless([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::read)
            return std::nullopt;
        auto fields = request.fields();
        fields.string(); // the handle
        const auto offset = fields.number<std::uint64_t>();
        const auto length = fields.number<std::uint32_t>();
        asked += length;
        // The file ends after all, so that a client that reads on without a limit fails the test
        // and doesn't hang.
        if (offset > 500'000'000)
            return request.status(StatusCode::end_of_file);
        // Any range is answered with as many letters as were asked for, so the server's file seems
        // to go on far behind the 4 bytes sent.
        return request.answer(PacketType::data, std::string_view(std::string(length, 'x')));
    });
    open_session("e", endless.client());
    put(here_ / "a", "text");
    EXPECT_EQ(run(job("1", Upload, "a", {}, "e")), "failed: IO error: Hash mismatch after upload");
    // Some reading ahead is allowed, but not a walk through the whole file.
    EXPECT_LT(asked, 100'000'000);
}

TEST_F(Transfers, AnUploadWhoseCloseIsRefusedIsNotDone) {
    // Atomic, because the script may read it on another thread while the test writes it.
    std::atomic<bool> is_full = true;
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        // The writes have all succeeded by then, so the answer to the close is the first to tell
        // that the content wasn't kept.
        if (is_full && request.type == PacketType::close)
            return request.status(StatusCode::failure, "Disk quota exceeded");
        return std::nullopt;
    });
    open_session("f", server.client());
    put(here_ / "a", "text");
    EXPECT_EQ(run(job("1", Upload, "a", ConflictPolicy::Skip, "f")), "failed: IO error: Disk quota exceeded");

    // The policy is Skip, which leaves another's file alone. The retry must know this half as its
    // own and complete it.
    put(there_ / "a", "te"); // what the drive has kept
    is_full = false;
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "text");
}

// As where customers leave their orders.
TEST_F(Transfers, AFileIsDoneOnAServerThatLetsNobodyReadIt) {
    // This server opens the file but refuses each read; the next one already refuses to open a
    // file for reading.
    const support::SftpServer reads_nothing(R"(exec sh -c 'exec "$0" -P read')");
    open_session("reads nothing", reads_nothing.client);
    ScriptedSftpServer opens_nothing([&](SftpRequest& request) -> std::optional<Bytes> {
        auto fields = request.fields();
        // The flags must be 1, for reading alone, so opens for writing still reach the real
        // server.
        const bool is_to_read =
            request.type == PacketType::open && !fields.text().empty() && fields.number<std::uint32_t>() == 1;
        return is_to_read ? std::optional(request.status(StatusCode::permission_denied)) : std::nullopt;
    });
    open_session("opens nothing", opens_nothing.client());
    for (const std::string server : {"reads nothing", "opens nothing"}) {
        put(here_ / server, noise(300'000));
        // The job counts as completed although its copy can't be compared.
        EXPECT_EQ(run(job(server, Upload, server, {}, server)), "completed");
        put(here_ / server, "new");
        EXPECT_EQ(run(job(server + "2", Upload, server, ConflictPolicy::Overwrite, server)), "completed");
        EXPECT_EQ(content_of(there_ / server), "new");
    }
}

// As where a program takes up each order as soon as it is whole.
TEST_F(Transfers, AFileIsDoneThoughSomebodyFetchesItAtOnce) {
    // One file that goes in a single piece and one that takes several.
    for (const std::size_t size : {4, 300'000}) {
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            // The file is taken away before the close is passed on, the earliest moment for
            // whoever fetches it. The rename comes even if the wait runs out. Afterwards nothing
            // stands at this path, so a later close finds nothing to do.
            if (request.type == PacketType::close && exists(there_ / "a")) {
                (void)support::comes_true([&] { return server.real.open_below(there_.path()) == 2; });
                rename(there_ / "a", there_ / "fetched");
            }
            return std::nullopt;
        });
        const auto id = std::to_string(size);
        open_session(id, server.client());
        put(here_ / "a", noise(size));
        EXPECT_EQ(run(job(id, Upload, "a", {}, id)), "completed");
        // In the second round the rename has replaced the file of the first.
        EXPECT_TRUE(content_of(there_ / "fetched") == noise(size));
    }
}

TEST_F(Transfers, ACancelWhileTheCopyIsCheckedLeavesTheWholeFile) {
    ScriptedSftpServer cancelling([&](SftpRequest& request) {
        // Reads come from the check alone, so the cancel arrives when the whole file is already on
        // the server. It may be called for several reads, and its result doesn't matter here.
        if (request.type == PacketType::read)
            (void)queue_.cancel_job("1");
        return std::nullopt;
    });
    open_session("c", cancelling.client());
    put(here_ / "a", noise(300'000));
    EXPECT_EQ(run(job("1", Upload, "a", {}, "c")), "cancelled");
    EXPECT_TRUE(content_of(there_ / "a") == noise(300'000));
}

TEST_F(Transfers, AFileThatTheCheckCouldNotSeeIsNotReplaced) {
    ScriptedSftpServer blind([asked = false](SftpRequest& request) mutable -> std::optional<Bytes> {
        // Only the first look fails, and with a general failure instead of "no such file". The job
        // then doesn't know whether something stands there, and must ask rather than take the
        // place for empty.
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

TEST_F(Transfers, AServerThatIsGoneHoldsUpOthersNoLongerThanAStall) {
    // This clock is for the client's requests and separate from clock_, which measures stalls.
    // pass_time moves both.
    auto& requests_clock = kept_clock();
    std::atomic<bool> is_gone = false;
    ScriptedSftpServer server(
        [&](SftpRequest&) { return is_gone ? std::optional(ScriptedSftpServer::silence) : std::nullopt; });
    const auto client = server.client(requests_clock);
    // The moment is computed once and stays, so the server's silence grows with each step of the
    // clock.
    set_last_heard(*client, [before = requests_clock.monotonic() - 1s] { return before; });
    open_session("gone", client);
    // These two take both slots, so the third job has to wait until one of them gives up.
    for (const std::string name : {"1", "2"}) {
        put(here_ / name, noise(40'000'000));
        start_and_hold_midway(job(name, Upload, name, {}, "gone"));
    }
    put(here_ / "other", "text");
    start(job("other", Upload, "other"));
    // Set before the jobs go on, so that none of their next requests is answered.
    is_gone = true;
    go_on_->set();
    while (stored("other").status != Completed)
        pass_time(requests_clock, 400ms); // below the limit for a stall

    // Either of the two may have given up first, and the other may still be running.
    const std::string ended = stored("1").status == Running ? "2" : "1";
    EXPECT_EQ(outcome(ended), "failed: IO error: The host stopped responding");
    // A new job over the working session takes up the part that the failed one left. keptBytes
    // shows that it didn't begin from nothing, and no question comes though a file is there.
    EXPECT_EQ(run(job("again", Upload, ended)), "completed");
    EXPECT_GT(stored("again").keptBytes, 0);
    EXPECT_TRUE(content_of(there_ / ended) == noise(40'000'000));
}

// As where files lie on a slow network drive: the server brings a file there as it closes it, and answers
// nothing else meanwhile.
TEST_F(Transfers, LargeUploadsWaitUntilAFileIsClosed) {
    // Guards held and is_closed, which the script and the test both use.
    std::mutex mutex;
    std::vector<SftpRequest> held;
    bool is_closed = false;
    ScriptedSftpServer slow([&](SftpRequest& request) -> std::optional<Bytes> {
        const std::lock_guard lock(mutex);
        // Everything passes until the first close. That one is held, and because held is then no
        // longer empty, so is each request after it.
        if (is_closed || (held.empty() && request.type != PacketType::close))
            return std::nullopt;
        held.push_back(request);
        return ScriptedSftpServer::silence;
    });
    auto& requests_clock = kept_clock();
    const auto client = slow.client(requests_clock);
    // Computed at each look, so the server was always heard 10 seconds ago: the silence never
    // grows, unlike with a server that is gone.
    set_last_heard(*client, [&] { return requests_clock.monotonic() - 10s; });
    open_session("slow", client);
    for (const auto* name : {"a", "b"}) {
        put(here_ / name, noise(900'000));
        put(there_ / name, "old");
    }
    // "b" stands midway while "a" runs through to its close. Only then does "b" go on, into a
    // server that answers nothing more.
    start_and_hold_midway(job("b", Upload, "b", ConflictPolicy::Overwrite, "slow"));
    start(job("a", Upload, "a", ConflictPolicy::Overwrite, "slow"));
    slow.await(PacketType::close);
    go_on_->set();
    // Ten steps make 9 seconds, far beyond the limit of one, while no single step reaches it.
    for (int i = 0; i < 10; ++i)
        pass_time(requests_clock, 900ms); // just below the limit for a stall
    for (const auto* name : {"a", "b"})
        EXPECT_EQ(stored(name).status, Running);
    std::unique_lock lock(mutex);
    // Done under the same lock as the passing on, so that no new request can overtake those held
    // back.
    is_closed = true;
    for (const auto& request : held)
        slow.pass_on(request);
    lock.unlock();
    for (const std::string name : {"a", "b"}) {
        EXPECT_EQ(outcome(name), "completed");
        EXPECT_TRUE(content_of(there_ / name) == noise(900'000));
    }
}

} // namespace velith::sftp
