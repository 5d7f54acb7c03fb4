/*
 * Breaks SFTP transfers off midway, by a killed server, a cancel, a stall, a full disk or a late
 * answer, and checks both what then lies at the destination and what the next job or a retry makes
 * of it. The fixtures hold a job at its progress events until `go_on_` is set, so a test can act
 * between two pieces of a file; `ScriptedSftpServer` can also refuse or swallow single requests. A
 * held job must be let go before its outcome is awaited, unless the clock is what ends it. Most
 * results are read from the file contents, because a skipped file ends as "completed" too.
 */
#include "support/command.h"
#include "transfers.h"

#include <sys/resource.h>

namespace velith::sftp {

using support::ScriptedSftpServer;
using support::SftpRequest;

TEST_P(EitherWay, HalfAFileDoesNotPassForAWholeOne) {
    const auto content = noise(300'000);
    const auto image = noise(40'960) + std::string(400'000, '\0');
    const auto today = std::time(nullptr);
    for (const auto policy : {ConflictPolicy::OverwriteIfNewer, ConflictPolicy::Skip}) {
        SCOPED_TRACE(case_name(policy));
        // Gives the source the write time 1'000'000 and the destination the times under test, runs
        // one job and tells whether the content was replaced. With `modified` set to today the
        // destination is the newer file, so both policies would normally leave it; a true result
        // then means that it was taken for an unfinished copy. The policy is part of the name so
        // that the second round meets no files or jobs of the first.
        const auto is_sent = [&](std::string name, const std::string& whole, const std::string& there,
                                 time_t modified, time_t accessed) {
            name += case_name(policy);
            put(from_ / name, whole, 1'000'000);
            put(to_ / name, there);
            // `utimes` takes the access time first and the write time second, the reverse of the
            // lambda's parameters.
            const timeval times[] = {{accessed, 0}, {modified, 0}};
            ::utimes((to_ / name).c_str(), times);
            EXPECT_EQ(run(job(name, way_, name, policy)), "completed");
            const auto now = content_of(to_ / name);
            EXPECT_TRUE(now == whole || now == there);
            return now == whole;
        };
        EXPECT_TRUE(is_sent("half", content, content.substr(0, 196'608), today, today));
        // These are true beginnings of the source too, yet their access time lies far before their
        // write time, and they have to stay as they are.
        for (const std::size_t size : {0, 1, 200'000}) // as if somebody has taken away the end
            EXPECT_FALSE(is_sent(std::to_string(size), content, content.substr(0, size), today, 1'000'000));
        EXPECT_FALSE(is_sent("made by a program, which writes it later", content, "", today, today));
        // This differs from the case above only in its write time, which equals the source's. That
        // alone decides whether an empty file is filled.
        EXPECT_TRUE(is_sent("not yet on the disk at a power cut", content, "", 1'000'000, today));
        // The log was written at 999'900, 100 seconds before the source, so the ordinary
        // comparison of dates replaces it and Skip leaves it. It isn't treated as a half, although
        // its content is the same as in the first case.
        EXPECT_EQ(is_sent("a log before it grew", content, content.substr(0, 196'608), 999'900, today),
                  policy == ConflictPolicy::OverwriteIfNewer);
        // Two images of a disk begin with the same partition table, and end in the same free space.
        auto in_use = image.substr(0, 196'608);
        // Only the first 40'960 bytes are noise, so byte 100'000 lies among the zeros. Start and
        // end of the 196'608 bytes still match the source; a comparison of just the ends would
        // overwrite a disk image that is in use.
        in_use[100'000] = 'x';
        EXPECT_FALSE(is_sent("image", image, in_use, today, today));
    }
}

TEST_P(EitherWay, AnEmptyFileIsFilledOnlyIfAnEndedVelithCanHaveLeftIt) {
    const auto today = std::time(nullptr);
    // Each source has content, so a destination that is still empty after the job was skipped.
    // Waiting for the last job in the list works because the queue is given one job at a time.
    const auto is_filled = [&](TransferQueue& queue, const std::string& name, time_t made) {
        put(from_ / name, "last week's", 1'000'000);
        put(to_ / name, "", made);
        queue.enqueue(job(name, way_, name, ConflictPolicy::Skip));
        until([&] { return queue.list_all_jobs().back().status == Completed; });
        return !content_of(to_ / name).empty();
    };
    const auto client_of = [&](const std::string& id) { return sessions_.get_active_sftp(id); };

    put(from_ / "a", noise(900'000));
    start_and_hold_midway(job("1", way_, "a")); // and there velith is killed
    {
        // A second queue on the same app stands for the next start of the program, while the job
        // of the first one is still held. The braces end this queue before the third is made.
        TransferQueue next(app_, client_of);
        EXPECT_TRUE(is_filled(next, "left", today + 600)); // the server's clock is fast
        // This file is 40'000 seconds old, made about eleven hours before the interrupted job, so
        // that job can't have left it.
        EXPECT_FALSE(is_filled(next, "made the evening before", today - 40'000));
    }
    TransferQueue the_day_after(app_, client_of);
    EXPECT_TRUE(is_filled(the_day_after, "left too", today));
}

TEST_P(EitherWay, ACancelLeavesAnEmptyFileThatWasThereBefore) {
    put(from_ / "a", noise(900'000), 1'000'000);
    put(to_ / "a", "", 1'000'000); // as after a power cut
    // Skip doesn't stop this job, since the empty file has the same write time as its source. The
    // job therefore writes into a file that it didn't create, and the cancel must not remove it.
    start_and_hold_midway(job("1", way_, "a", ConflictPolicy::Skip));
    ASSERT_TRUE(queue_.cancel_job("1"));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_TRUE(exists(to_ / "a"));
    // What the cancel left must still count as unfinished, or Skip would pass over it from now on.
    EXPECT_EQ(run(job("2", way_, "a", ConflictPolicy::Skip)), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == noise(900'000));

    // Once that file is gone, the next one at its place is the transfer's own.
    put(to_ / "b", "", 1'000'000);
    put(from_ / "b", noise(900'000), 1'000'000);
    // Job 3 finds the empty file put there above, so its cancel leaves a file. The `remove` at the
    // end of the round clears the place, job 4 creates the file itself, and its cancel takes it
    // away again.
    for (const std::string id : {"3", "4"}) {
        // Cancelling from within the progress event makes sure that the transfer has begun and
        // isn't over yet.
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
    start(job("3", Upload, "3"));
    const auto note = data_ / "new-files/latest";
    EXPECT_TRUE(exists(note));
    // The sessions are closed while jobs 1 and 2 are still held, so that they wake up to a session
    // that is gone. If they were let go first, they could finish normally.
    sessions_.close_all_for_owner(1'000);
    go_on_->set();
    EXPECT_EQ(outcome("3"), "failed: SFTP session no longer exists");
    // Only the outcome of job 3 has been awaited here; the other two may still be ending, hence
    // the polling.
    until([&] { return !exists(note); });
}

TEST_F(Transfers, ACancelledRetryLeavesAnOldFileThatIsWrittenItself) {
    std::atomic<bool> is_full = true;
    // With every `.tmp` name refused, the upload can't build its copy beside the old file and has
    // to write into that file itself. Writes from 500'000 on fail as long as `is_full` is set,
    // which leaves the old file partly overwritten.
    ScriptedSftpServer server([&](SftpRequest& request) {
        const bool is_refused =
            request.subject().ends_with(".tmp") ||
            (is_full && request.type == PacketType::write && offset_of(request) >= 500'000);
        return is_refused ? std::optional(request.status(StatusCode::permission_denied)) : std::nullopt;
    });
    open_session("f", server.client());
    put(here_ / "a", noise(900'000));
    // The old file has the source's length, but its bytes are shifted by one, so it can't be
    // mistaken for a copy that is already there.
    put(there_ / "a", noise(900'000).substr(1) + "x");
    EXPECT_TRUE(run(job("1", Upload, "a", ConflictPolicy::Overwrite, "f")).starts_with("failed"));
    is_full = false;
    // The hold must be in place before the retry starts, or the job could run past the point where
    // it is to be cancelled.
    const auto arrived = hold_midway("1");
    ASSERT_TRUE(queue_.retry_job("1"));
    arrived->wait();
    ASSERT_TRUE(queue_.cancel_job("1"));
    go_on_->set();
    EXPECT_EQ(outcome("1"), "cancelled");
    EXPECT_TRUE(exists(there_ / "a"));
}

TEST_F(Transfers, AFileOfWhichAFullDiskTakesNothingIsRemoved) {
    // The limit of 0 lets files be created but no byte be written. Without the ignored XFSZ, the
    // signal would kill the server at its first write; ignored, it stays so across `exec`, and the
    // write returns an error instead.
    const support::SftpServer full("trap '' XFSZ; ulimit -S -f 0; exec");
    open_session("full", full.client);
    put(here_ / "a", "text", 1'000'000);
    EXPECT_EQ(run(job("1", Upload, "a", ConflictPolicy::Ask, "full")),
              "failed: IO error: The server's disk may be full");
    EXPECT_TRUE(is_empty(there_.path())) << "it would pass for a whole file";
}

TEST_F(Transfers, AStallWhileTheOldFileItselfIsWrittenLeavesNothingBesideItForEver) {
    put(here_ / "a", noise(900'000));
    put(there_ / "a", "old");
    // Both kinds of rename are refused, so the finished copy can't take the old file's place and
    // the job goes on to write the old file directly.
    ScriptedSftpServer server([](SftpRequest& request) {
        const bool is_rename =
            request.type == PacketType::rename || request.subject() == "posix-rename@openssh.com";
        return is_rename ? std::optional(request.status(StatusCode::failure)) : std::nullopt;
    });
    open_session("m", server.client());
    const auto arrived = std::make_shared<tasks::Event>();
    // The count of sent bytes falls only when the job starts over on the old file, for instance
    // from 900'000 to 65'536. `exchange` stores each count and returns the one before, so rising
    // counts pass and the first fall stops the job there. During the retry `go_on` is already set,
    // and a fall no longer holds anything up.
    const auto holding =
        app_.listen("sftp-job-progress-1", [=, before = 0ul, go_on = go_on_](const std::string& now) mutable {
            const auto sent = json::read<JobProgressPayload>(now).value().transferredBytes;
            if (sent >= std::exchange(before, sent))
                return;
            arrived->set();
            go_on->wait();
        });
    start(job("1", Upload, "a", ConflictPolicy::Overwrite, "m"));
    arrived->wait();
    clock_.move_by(1s);
    EXPECT_EQ(outcome("1"), "failed: IO error: Transfer stalled: no progress for 1 seconds");
    // The old file and the copy beside it are both there while the stalled job is still held; the
    // retry has to end with the file alone.
    EXPECT_EQ(entries_in(there_.path()), 2);
    go_on_->set();
    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(there_ / "a") == noise(900'000));
    EXPECT_EQ(entries_in(there_.path()), 1);
}

TEST_P(EitherWay, ALostConnectionLeavesTheFileThatWasToBeReplaced) {
    put(from_ / "a", noise(40'000'000));
    put(to_ / "a", "old");
    start_and_lose_midway(job("1", way_, "a", ConflictPolicy::Overwrite));
    EXPECT_EQ(content_of(to_ / "a"), "old");

    ScriptedSftpServer again;
    open_session("new", again.client());
    EXPECT_EQ(run(job("2", way_, "a", ConflictPolicy::Overwrite, "new")), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content_of(from_ / "a"));
    // The half that lay beside the old file must not outlast the job that finished it.
    EXPECT_EQ(entries_in(to_), 1);
    // Nothing between the compared ends of the half was asked for or sent again.
    for (const auto& request : again.requests(way_ == Upload ? PacketType::write : PacketType::read))
        EXPECT_FALSE(way_ == Upload ? offset_of(request) == 0 : offset_of(request) == 65'536);
    // Something was kept, but no more than the first job had counted as transferred.
    EXPECT_GT(stored("2").keptBytes, 0);
    EXPECT_LE(stored("2").keptBytes, stored("1").transferredBytes);
}

// As where files are objects: each is written anew from its first byte to its last.
TEST_F(Transfers, AServerThatWritesOnInNoFileKeepsTheOldOneUntilALaterTry) {
    put(here_ / "a", noise(40'000'000));
    put(there_ / "a", "old");
    start_and_lose_midway(job("1", Upload, "a", ConflictPolicy::Overwrite));

    // Maps each open handle to the offset at which its next write has to begin. A handle seen for
    // the first time starts at 0, so a write that continues a half at a later offset is refused.
    std::map<std::string, std::uint64_t> ends;
    ScriptedSftpServer anew([&](SftpRequest& request) -> std::optional<Bytes> {
        // The server may give out the same handle again for another file, which then has to start
        // at 0.
        if (request.type == PacketType::close)
            ends.erase(request.subject());
        if (request.type != PacketType::write)
            return ScriptedSftpServer::empty_what_is_opened(request);
        // The fields are read in the order in which they stand in a write: handle, offset, data.
        // Each call moves on to the next, so these lines can't change places.
        auto fields = request.fields();
        auto& end = ends[std::string(fields.text())];
        if (fields.number<std::uint64_t>() != end)
            return request.status(StatusCode::failure);
        end += fields.text().size();
        return std::nullopt;
    });
    open_session("new", anew.client());
    // The job tries to go on behind the kept bytes and is refused. Only the retry sends everything
    // from the first byte, and until it is done the old file must stay readable.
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
    // The old file and the half beside it. Clearing the finished job must take the half along,
    // since no later job would pick it up.
    EXPECT_EQ(entries_in(here_.path()), 2);
    queue_.clear_finished_jobs("s");
    EXPECT_EQ(entries_in(here_.path()), 1);
    EXPECT_EQ(content_of(here_ / "a"), "old");
}

// As after a night: nothing but the half itself tells that it is one.
TEST_P(EitherWay, AHalfThatNobodyKnowsAnyMoreIsNotSkipped) {
    put(from_ / "a", noise(40'000'000), 1'000'000);
    start_and_lose_midway(job("1", way_, "a"));
    // Both files get a name that no earlier job has had, so nothing recorded for "a" can help job
    // 2.
    rename(from_ / "a", from_ / "b");
    rename(to_ / "a", to_ / "b");
    const auto half = file_size(to_ / "b");
    const support::SftpServer again;
    open_session("new", again.client);
    EXPECT_EQ(run(job("2", way_, "b", ConflictPolicy::Skip, "new")), "completed");
    EXPECT_TRUE(content_of(to_ / "b") == noise(40'000'000));
    EXPECT_EQ(stored("2").keptBytes, half) << "all was sent again";
}

TEST_F(Transfers, WhatAnotherProgramIsFetchingTooIsWholeInTheEnd) {
    const auto content = noise(3'000'000);
    constexpr std::size_t half = 1'048'576;
    // The first read behind the half appends 100'000 bytes to the local file, as a second program
    // would. `exchange` stands last in the condition so that earlier reads don't use up its one
    // turn. The bytes are the right ones for that place, but the download mustn't count on them:
    // the end result has to be the content exactly once.
    ScriptedSftpServer server([&, is_longer = false](SftpRequest& request) mutable -> std::optional<Bytes> {
        if (request.type == PacketType::read && offset_of(request) > half && !std::exchange(is_longer, true))
            std::ofstream(here_ / "a", std::ios::app) << content.substr(half, 100'000);
        return std::nullopt;
    });
    open_session("f", server.client());
    put(there_ / "a", content, 1'000'000);
    put(here_ / "a", content.substr(0, half));
    EXPECT_EQ(run(job("1", Download, "a", ConflictPolicy::Skip, "f")), "completed");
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
    // One flipped bit near the end of a file as long as the source: neither its size nor its
    // beginning tells it from a finished copy.
    brought_by_hand_and_changed[39'900'000] ^= 1;
    for (const auto& others : {std::string("another's"), brought_by_hand_and_changed}) {
        put(to_ / "a", others);
        const auto id = std::to_string(others.size());
        EXPECT_EQ(run(job(id, way_, "a", {}, "new")), "conflict");
        EXPECT_TRUE(content_of(to_ / "a") == others);
    }
    // The half is written back by `put`, so it has to be recognised by what it holds, not by being
    // the untouched file.
    put(to_ / "a", half);
    if (way_ == Upload) { // what another server has there isn't the half, even if it looks the same
        const support::SftpServer other;
        open_session("other", other.client, "other");
        EXPECT_EQ(run(job("of another", way_, "a", {}, "other")), "conflict");
    }
    EXPECT_EQ(run(job("3", way_, "a", {}, "new")), "completed");
    EXPECT_TRUE(content_of(to_ / "a") == content_of(from_ / "a"));
}

TEST_F(Transfers, AFileThatTheServerMadeWhenTheConnectionWasLostIsNobodyElses) {
    put(here_ / "a", "text");
    // The file is made first and the server killed after that, and the client gets no answer to
    // its open. The job therefore fails without knowing that its file exists.
    ScriptedSftpServer breaking([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::open)
            return std::nullopt;
        put(there_ / "a", "");
        breaking.real.kill();
        return ScriptedSftpServer::silence;
    });
    open_session("b", breaking.client());
    EXPECT_EQ(run(job("1", Upload, "a", {}, "b")),
              "failed: IO error: Failed to create remote file: The connection to the server was lost");

    // Should velith end now, the note tells of this file, and not of those that arrive until then.
    const auto note = data_ / "new-files/latest";
    // Waits for a write time without a fraction of a second. Job "b" touches the note in between,
    // and the time has to return to this same value once "b" is done.
    until([&] { return last_write_time(note).time_since_epoch() % 1s == 0s; });
    const auto noted = last_write_time(note);
    put(here_ / "b", "text");
    EXPECT_EQ(run(job("b", Upload, "b")), "completed");
    until([&] { return last_write_time(note) == noted; });

    // Skip fills the empty file because the note still names it as one that was left behind; after
    // that the note has no purpose and goes.
    EXPECT_EQ(run(job("2", Upload, "a", ConflictPolicy::Skip)), "completed");
    EXPECT_EQ(content_of(there_ / "a"), "text");
    until([&] { return !exists(note); });
}

// What becomes of a source and its half between a lost connection and the next try.
struct Meanwhile {
    const char* name;
    std::function<void(const Path& source, const Path& half)> happen;
};

// Neither the size nor the time nor the end tells that the file is another one.
void change_first_byte(const Path& file) {
    // Opening with both `in` and `out` keeps the rest of the file. The temporary stream is closed
    // at the end of this statement, before the time is set; a later flush would give the file a
    // new write time.
    std::fstream(file, std::ios::in | std::ios::out) << "x";
    const timeval times[] = {{1'000'000, 0}, {1'000'000, 0}};
    ::utimes(file.c_str(), times);
}

class NextTry : public Transfers,
                public testing::WithParamInterface<std::tuple<SftpTransferDirection, Meanwhile>> {};

// Two directions with four events each make eight cases. The half is 131'072 bytes long when the
// connection is lost, so 100'000 cuts it off, while 12'000'000 is longer than the whole source of
// 10'000'000.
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
    until([&] { return exists(to) && file_size(to) == 131'072; });
    support::settle(*sessions_.get_active_sftp("s").value());
    // The server has to be gone before the job goes on, or the job would simply finish.
    server_.real.kill();
    go_on_->set();
    ASSERT_EQ(outcome("1"), "failed: IO error: The connection to the server was lost");

    meanwhile.happen(from, to);
    const support::SftpServer again;
    open_session("new", again.client);
    EXPECT_EQ(run(job("2", way, "a", ConflictPolicy::Overwrite, "new")), "completed");
    EXPECT_TRUE(content_of(to) == content_of(from));
}

TEST_F(Transfers, AFailedUploadGoesOnAtTheFirstByteThatTheServerHasNotConfirmed) {
    std::atomic<std::uint64_t> hole = 0;
    // Swallows a single write, the first at or behind 1'000'000, and lets all later ones through.
    // The remote file thus grows past a gap, and its size says more than has really arrived.
    ScriptedSftpServer losing([&](SftpRequest& request) -> std::optional<Bytes> {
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
    // The next job has to start at the gap itself. Going on at the file's size would leave wrong
    // bytes in the middle of a file of the right length.
    EXPECT_EQ(offset_of(server_.requests(PacketType::write).front()), hole);
    EXPECT_EQ(std::ranges::count(server_.requests(PacketType::read), 65'536, offset_of), 1) << "read twice";
    EXPECT_EQ(stored("2").transferredBytes, 10'000'000);
    EXPECT_TRUE(content_of(there_ / "a") == noise(10'000'000));
}

TEST_P(EitherWay, ACancelBeforeTheOpenLeavesWhatHasTakenTheHalfsPlace) {
    put(from_ / "a", noise(10'000'000));
    start_and_hold_midway(job("1", way_, "a"));
    server_.real.kill();
    go_on_->set();
    ASSERT_TRUE(outcome("1").starts_with("failed"));

    put(to_ / "a", "another's");
    HoldingServer again;
    open_session("new", again.client());
    // The hold is set before the job starts, so that the cancel falls before the destination is
    // opened. By then the earlier half has been replaced by a file that is none of the job's.
    again.hold(there_ / "a");
    start(job("2", way_, "a", ConflictPolicy::Overwrite, "new"));
    again.await_held(there_ / "a");
    ASSERT_TRUE(queue_.cancel_job("2"));
    again.release(there_ / "a");
    EXPECT_EQ(outcome("2"), "cancelled");
    EXPECT_EQ(content_of(to_ / "a"), "another's");
}

TEST_F(Transfers, AnUploadThatFailedOnAFullDiskIsWholeAfterARetry) {
    for (const auto policy :
         {ConflictPolicy::OverwriteIfNewer, ConflictPolicy::Skip, ConflictPolicy::Rename}) {
        const auto name = case_name(policy);
        // The limit counts blocks of 512 bytes, so 200 of them make the 102'400 expected below.
        // `exec` replaces the shell but keeps its process number, so the number in the `pid` file
        // is the server's own.
        const support::SftpServer small(
            fmt::format("trap '' XFSZ; ulimit -S -f 200; echo $$ > {}/pid; exec", here_.path().native()));
        open_session(name, small.client);
        put(here_ / name, noise(300'000));
        EXPECT_EQ(run(job(name, Upload, name, policy, name)),
                  "failed: IO error: The server's disk may be full");
        EXPECT_EQ(file_size(there_ / name), 102'400);

        // Lifts the limit of the running server, so that the retry goes through the same session.
        // Each policy would have a reason to leave the partial file or to go round it, yet the
        // retry has to complete it under its own name.
        support::output_of("prlimit --fsize=unlimited --pid " + content_of(here_ / "pid"));
        ASSERT_TRUE(queue_.retry_job(name));
        EXPECT_EQ(outcome(name), "completed");
        EXPECT_TRUE(content_of(there_ / name) == noise(300'000)) << name;
    }
}

TEST_F(Transfers, ADownloadThatFailedOnAFullDiskIsWholeAfterARetry) {
    put(there_ / "a", noise(300'000));
    // Ignored, the signal doesn't end the test program, and the write fails with "File too large"
    // instead.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    ::getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit is lowered, because a lowered hard limit couldn't be raised again
    // without privileges. It holds for the whole process, so it is put back before anything else
    // is checked.
    const rlimit small{200'000, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    const auto failure = run(job("1", Download, "a", ConflictPolicy::Skip));
    ::setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_EQ(failure, "failed: IO error: File too large");
    EXPECT_LT(date_of(here_ / "a"), date_of(there_ / "a")) << "half a file would pass for the newer one";

    ASSERT_TRUE(queue_.retry_job("1"));
    EXPECT_EQ(outcome("1"), "completed");
    EXPECT_TRUE(content_of(here_ / "a") == noise(300'000));
}

TEST_F(Transfers, AHalfThatCouldNotBeRemovedStaysTheJobsOwn) {
    // The cancel can't remove its half. The retry runs under Skip and must still know the file as
    // its own, or it would end as "completed" with half a file.
    ScriptedSftpServer keeping([](SftpRequest& request) -> std::optional<Bytes> {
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

// It looks like one that a power cut has emptied.
TEST_F(Transfers, ANewLogStaysWithTheProgramThatHoldsItOpen) {
    const support::SftpServer as_nobody(support::SftpServerProcess::as_nobody);
    open_session("nobody", as_nobody.client);
    permissions(there_.path(), std::filesystem::perms::all);
    for (const std::string session : {"s", "nobody"}) {
        put(here_ / session, "old", 1'000'000);
        put(there_ / session, "", 1'000'000);
        // Append mode doesn't empty the file, and each write goes to its present end.
        std::ofstream log(there_ / session, std::ios::app);
        EXPECT_EQ(run(job(session, Upload, session, ConflictPolicy::Skip, session)), "completed");
        log << "new" << std::flush;
        // "oldnew" shows that the upload wrote into the very file the log holds open; had another
        // file taken its place, "new" would have gone to the one no longer visible. As nobody, the
        // upload leaves the empty file alone, and only the log's text is in it.
        EXPECT_EQ(content_of(there_ / session), session == "s" ? "oldnew" : "new");
    }
}

// Where the connection is lost every few minutes, no large copy is read back in one go.
TEST_F(Transfers, TheCheckOfACopyGoesOnWhereTheConnectionWasLostUnlessTheCopyHasChanged) {
    for (const std::string name : {"same", "changed"}) {
        // The upload itself only writes; the reads belong to the check of the finished copy. Those
        // from 5'000'000 on get no answer, so the check stops partway, before the old file is
        // replaced.
        ScriptedSftpServer losing([](SftpRequest& request) {
            const bool is_lost = request.type == PacketType::read && offset_of(request) >= 5'000'000;
            return is_lost ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
        });
        open_session(name, losing.client(kept_clock()));
        put(here_ / name, noise(10'000'000), 1'000'000);
        put(there_ / name, "old");
        start(job(name, Upload, name, ConflictPolicy::Overwrite, name));
        until([&] { return stored(name).checkedBytes > 4'000'000; });
        losing.real.kill();
        ASSERT_EQ(outcome(name), "failed: IO error: The connection to the server was lost");
        EXPECT_EQ(content_of(there_ / name), "old");
        // Byte 1'000'000 lies in the part that had already been checked, so going on from the
        // stored position would miss the change.
        if (name == "changed")
            for (const auto& entry : std::filesystem::directory_iterator(there_.path()))
                if (entry.path().extension() == ".tmp")
                    std::fstream(entry.path(), std::ios::in | std::ios::out).seekp(1'000'000) << "x";

        ScriptedSftpServer again;
        const auto next = "after " + name;
        open_session(next, again.client());
        EXPECT_EQ(run(job(next, Upload, name, ConflictPolicy::Overwrite, next)), "completed");
        EXPECT_TRUE(content_of(there_ / name) == noise(10'000'000));
        // Reads close to the start don't count, as they may occur in both cases. One between
        // 100'000 and 4'000'000 means that the check began again, which it may do only for the
        // changed copy.
        const auto is_read_anew = std::ranges::any_of(again.requests(PacketType::read), [](auto& request) {
            return offset_of(request) > 100'000 && offset_of(request) < 4'000'000;
        });
        EXPECT_EQ(is_read_anew, name == "changed");
    }
}

TEST_F(Transfers, AnOpenThatWasAnsweredTooLateCountsOnlyWhereTheDestinationWasKnown) {
    // In the first two cases the destination was known to be absent or older than the source, so
    // the late open is the job's own doing. In the third the `lstat` went unanswered as well, and
    // the file there is newer than the source: the retry has to leave it.
    const struct {
        std::string name;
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
            const bool holds = is_slow && std::ranges::count(late, request.type);
            return holds ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
        });
        auto& requests_clock = kept_clock();
        open_session(name, slow.client(requests_clock));
        start(job(name, Upload, name, ConflictPolicy::OverwriteIfNewer, name));
        slow.await(late.front());
        // Time is moved on only after the first swallowed request has come in, so that there is
        // one to time out.
        let_requests_time_out(requests_clock, name);
        EXPECT_EQ(outcome(name),
                  "failed: IO error: Failed to create remote file: The host stopped responding");

        // The held opens reach the real server only now, after the job has failed. What they
        // create or empty carries the present time and looks newer than the source, which is an
        // hour old; by dates alone, the retry would skip it.
        is_slow = false;
        for (const auto& open : slow.requests(PacketType::open))
            slow.pass_on(open);
        ASSERT_TRUE(queue_.retry_job(name));
        EXPECT_EQ(outcome(name), "completed");
        EXPECT_EQ(content_of(there_ / name), in_the_end) << name;
    }
}

} // namespace velith::sftp
