/*
 * Sends whole folders between a local and a remote tree through a real transfer queue and checks
 * the batch, its jobs and what lies on disk afterwards. A walk first lists the source and sorts
 * out links, pipes and unreadable entries; then enqueue_folder turns the result into jobs. Trouble
 * with the top folder or a broken bound refuses the whole request, while trouble further down
 * becomes a failed job that can be retried. Tests with EitherWay run for uploads and downloads,
 * those with Folders for one named case. Jobs run in the background, so the disk is looked at
 * after await_all or outcome.
 */
#include "sftp/transfer/enqueue.h"
#include "sftp/transfer/folder_walk.h"
#include "transfers.h"

#include <sys/fsuid.h>

namespace velith::sftp {

namespace {

using support::ScriptedSftpServer;
using support::SftpRequest;

// What is asked for to have it transferred.
TransferJob folder(SftpTransferDirection way, const Path& local, const Path& remote,
                   const std::string& session_id = "s", const std::optional<std::string>& batch_id = {}) {
    // A batch id is given when a job shall join a batch that exists already, as a page does for a
    // folder it asks for once more.
    return {.sessionId = session_id,
            .direction = way,
            .localPath = local,
            .remotePath = remote,
            .parentBatchId = batch_id};
}

// Adds to the common fixture a way to ask for a folder that should be turned down. Tests that need
// both directions in one body loop over them, as here_ stays local and there_ remote.
class Folders : public Transfers {
  protected:
    // Gives the text of the error, or "none" if the folder was accepted. The queue must be empty
    // before the call, because it is also checked that a refusal leaves no job behind.
    std::string refusal(SftpTransferDirection way, const Path& local, const Path& remote,
                        const std::string& session_id = "s") {
        // With false as the last argument, an upload that meets a link or a pipe is refused
        // instead of going on without it.
        const auto batch = enqueue_folder(queue_, folder(way, local, remote, session_id), false);
        EXPECT_TRUE(queue_.list_all_jobs().empty());
        return batch ? "none" : batch.error().display();
    }
};

// Takes a fresh list on each look, so jobs that a folder job adds meanwhile are waited for too.
// Failed jobs count as finished, and an empty queue satisfies it at once, so it belongs after the
// enqueuing.
void await_all(TransferQueue& queue) {
    until([&] { return std::ranges::all_of(queue.list_all_jobs(), is_finished, &TransferJob::status); });
}

} // namespace

TEST_P(EitherWay, AFolderArrivesAsOneBatchOfSortedJobs) {
    // The names stand in the order the jobs must have. It isn't plain byte order, which would put
    // Readme before a/deep/x. The two names with \xE8 and \xE9 aren't valid UTF-8 and differ in
    // that byte alone, so a path that went through text on its way would mix them up.
    const Texts names{"a/deep/x", "b", "caf\xE8", "caf\xE9", "Readme", "readme"};
    for (const auto& name : names)
        put(from_ / "site" / name, name);
    create_directory(from_ / "site/empty");
    // One of the folders is there already at the target, which must be no obstacle.
    create_directories(to_ / "copy/a");
    // The slashes at the end must not cost the batch its display name, which is still "site".
    const auto source = (from_ / "site").native() + "//";
    const auto target = (to_ / "copy").native();

    const auto answer = call(fmt::format("sftp_enqueue_directory_{}", json::word_of(way_)),
                             {{"sessionId", "s"},
                              {"localPath", way_ == Upload ? source : target},
                              {"remotePath", way_ == Upload ? target : source}});
    const auto batch = json::read<TransferBatch>(answer).value();
    EXPECT_EQ(batch.displayName, "site");
    EXPECT_EQ(batch.direction, way_);
    // Each file holds its own name, so the bytes are 8 + 1 + 4 + 4 + 6 + 6 = 29. The three folders
    // are a, a/deep and empty; a counts although the target has it already.
    EXPECT_EQ((std::array{batch.totalFiles, batch.totalDirectories, batch.totalBytes}),
              (std::array<std::uint64_t, 3>{6, 3, 29}));
    // The list must repeat the batch word for word as the enqueuing call answered it.
    EXPECT_EQ(call("sftp_list_transfer_batches", {{"sessionId", "s"}}), '[' + answer + ']');

    await_all(queue_);
    const auto jobs = queue_.list_jobs("s");
    ASSERT_EQ(jobs.size(), names.size());
    for (std::size_t i = 0; const auto& name : names) {
        EXPECT_EQ(destination_of(jobs[i]).path, to_ / "copy" / name);
        // The index moves on here, so this line has to stay behind the one that looks at the path.
        EXPECT_EQ(jobs[i++].parentBatchId, batch.batchId);
        EXPECT_EQ(content_of(to_ / "copy" / name), name);
    }
    EXPECT_TRUE(is_directory(to_ / "copy/empty"));
    // JSON carries text, so the odd byte is shown as U+FFFD there, while the files above kept
    // their exact names.
    EXPECT_TRUE(call("sftp_list_jobs", {{"sessionId", "s"}}).contains("caf\uFFFD"));
}

TEST_P(EitherWay, AFolderStaysClosedToOtherAccounts) {
    put(from_ / "home/.ssh/key", "secret");
    ::chmod((from_ / "home").c_str(), 0750);
    ::chmod((from_ / "home/.ssh").c_str(), 0700);
    // The roles of the two trees swap with the direction: from_ is the local side of an upload and
    // the remote side of a download.
    const auto [local, remote] = way_ == Upload ? std::pair(from_, to_) : std::pair(to_, from_);
    ASSERT_TRUE(enqueue_folder(queue_, folder(way_, local / "home", remote / "home")));
    await_all(queue_);
    // The mode is compared when all jobs are done, because a folder has to be writable for the
    // transfer itself and its final mode counts. The top folder must get its mode just like those
    // below it.
    EXPECT_EQ(permissions_of(to_ / "home"), 0750);
    EXPECT_EQ(permissions_of(to_ / "home/.ssh"), 0700);
    EXPECT_EQ(content_of(to_ / "home/.ssh/key"), "secret");
}

TEST_P(EitherWay, AFolderMayLieBehindALink) {
    create_directory(here_ / "disk");
    create_symlink(Path("disk"), here_ / "home");
    // lchown changes the link itself and not the folder behind it. The link belongs to another
    // account and lies above the folder asked for, which is allowed; a link as the download folder
    // itself is refused, as ADownloadGoesIntoNoLocalLink shows.
    ASSERT_EQ(::lchown((here_ / "home").c_str(), 1001, 1001), 0);
    const auto local = here_ / "home/site", remote = there_ / "site";
    put((way_ == Upload ? local : remote) / "sub/file", "x");
    ASSERT_TRUE(enqueue_folder(queue_, folder(way_, local, remote)));
    await_all(queue_);
    EXPECT_EQ(content_of((way_ == Upload ? remote : local) / "sub/file"), "x");
}

TEST_F(Folders, ADownloadLeavesOutPipesAndLinksToNoFile) {
    for (int i = 0; i < 300; ++i)
        put(there_ / std::to_string(i), std::to_string(i));
    put(there_ / "caf\xE9", "Latin-1");
    ::mkfifo((there_ / "pipe").c_str(), 0600);
    create_symlink(Path("/usr"), there_ / "to a folder");
    create_symlink(there_ / "pipe", there_ / "to the pipe");
    create_symlink(there_ / "nothing", there_ / "broken");
    const auto batch = enqueue_folder(queue_, folder(Download, here_ / "new/copy", there_.path())).value();
    // The 300 numbered files and the one with a Latin-1 name.
    EXPECT_EQ(batch.totalFiles, 301);
    // A link counts as a link whatever it leads to, so the one to the pipe is among the three and
    // the pipe itself is the single other entry.
    EXPECT_EQ((std::pair{batch.leftOut->links, batch.leftOut->others}),
              (std::pair<std::uint64_t, std::uint64_t>{3, 1}));
    await_all(queue_);
    EXPECT_EQ(std::ranges::count(queue_.list_jobs("s"), Completed, &TransferJob::status), 301);
    EXPECT_EQ(entries_in(here_ / "new/copy"), 301);
    EXPECT_EQ(content_of(here_ / "new/copy/caf\xE9"), "Latin-1");
    // 301 files, 3 links and 1 pipe make 305: the server did list what was left out, and the walk
    // dropped it.
    EXPECT_EQ(sessions_.get_active_sftp("s").value()->read_dir(there_.path())->size(), 305);
}

// The rest of a folder comes, and what couldn't be read is a failure with its name, until it can be read.
TEST_F(Folders, AnUnreadableFolderCostsNoMoreThanItself) {
    for (const auto way : {Upload, Download}) {
        const auto from = source(way) / "site", to = target(way) / "copy";
        put(from / "private/sub/key", "secret");
        put(from / "open/file", "text");
        // Opens the top so that nobody gets as far as the folder private, which is closed to all
        // but its owner on the next line. That leaves exactly one folder unread.
        permissions(source(way), std::filesystem::perms::all);
        permissions(from / "private", std::filesystem::perms::owner_all);
        const support::SftpServer as_nobody(support::SftpServerProcess::as_nobody);
        open_session("n", as_nobody.client);
        if (way == Upload) {
            // A thread that is made from now on would be nobody's too, for all later tests. So some wait
            // already.
            for (std::vector<tasks::Task> waiting(8); auto& task : waiting)
                task = tasks::Task([](const std::stop_token& stop) { tasks::wait_for(stop, 1min); });
            ::setfsuid(65534); // for this thread
        }
        // An upload is refused by the local file system, since the walk runs on this thread with
        // its changed user. A download is refused by the server of session n, which runs as
        // nobody. The user is set back right after the call, before any check can end the test.
        const auto batch =
            enqueue_folder(queue_, way == Upload ? folder(way, from, to) : folder(way, to, from, "n"));
        ::setfsuid(0);
        ASSERT_TRUE(batch);
        await_all(queue_);
        EXPECT_EQ(content_of(to / "open/file"), "text");
        EXPECT_FALSE(exists(to / "private")) << "it would pass for an empty folder";

        const auto jobs = queue_.list_all_jobs();
        // The iterator points into this copy of the list, so its id and path stay usable below,
        // but its status doesn't follow the queue.
        const auto unread = std::ranges::find(jobs, Failed, &TransferJob::status);
        ASSERT_NE(unread, jobs.end());
        EXPECT_EQ(destination_of(*unread).path, to / "private");
        EXPECT_EQ(unread->parentBatchId, batch->batchId);
        EXPECT_TRUE(unread->errorMessage->ends_with(": Permission denied")) << *unread->errorMessage;
        // Only a download can be seen to fail again here: its server is still nobody, whereas this
        // thread has its old user back and an upload would now succeed.
        if (way == Download) {
            ASSERT_TRUE(queue_.retry_job(unread->jobId));
            EXPECT_EQ(outcome(unread->jobId),
                      "failed: IO error: Failed to read directory: Permission denied");
        }

        permissions(from / "private", std::filesystem::perms(0755));
        auto again = unread->jobId;
        if (way == Upload)
            ASSERT_TRUE(queue_.retry_job(again));
        else // as a page does it when the job's session was lost
            again = enqueue_file(queue_, folder(way, to / "private", from / "private", "s", batch->batchId))
                        .value();
        EXPECT_EQ(outcome(again), "completed");
        // A completed folder job means that the folder was read. Its files come as jobs of their
        // own, so they need a second wait before their content is compared.
        await_all(queue_);
        EXPECT_EQ(content_of(to / "private/sub/key"), "secret");
        // The second direction starts with an empty queue, or its search for a failed job could
        // find one from the first. Session n is closed as well, because it is opened anew under
        // the same id.
        queue_.clear_finished_jobs("s");
        queue_.clear_finished_jobs("n");
        EXPECT_TRUE(queue_.list_all_jobs().empty());
        sessions_.close_session("n").value();
    }
}

TEST_F(Folders, WhatCouldNotBeReadIsTriedAgainAsTheUserOfThatTime) {
    put(there_ / "site/private/key", "secret");
    permissions(there_.path(), std::filesystem::perms::all);
    permissions(there_ / "site/private", std::filesystem::perms::owner_all);
    const support::SftpServer as_nobody(support::SftpServerProcess::as_nobody);
    open_session("n", as_nobody.client);
    ASSERT_TRUE(enqueue_folder(queue_, folder(Download, here_ / "copy", there_ / "site", "n")));
    const support::SftpServer root;
    const auto session = sessions_.get_session("n").value();
    // The walk ran as nobody and failed. The folder can be read by its owner alone, so the retry
    // completes only if it uses the rights the session has now and not those it was enqueued with.
    session->set_elevated(std::make_shared<ElevatedBackend>(elevation::RootAccess{}, root.client));
    const auto unread = queue_.list_all_jobs().at(0).jobId;
    ASSERT_TRUE(queue_.retry_job(unread));
    EXPECT_EQ(outcome(unread), "completed");
    await_all(queue_);
    EXPECT_EQ(content_of(here_ / "copy/private/key"), "secret");
    // Ends the elevation while the server root still exists; it goes out of scope with this test.
    session->clear_elevation();
}

TEST_F(Folders, AnEntryThatTheServerDoesNotDescribeIsNotLeftOutQuietly) {
    put(there_ / "site/known", "1");
    put(there_ / "site/unknown", "2");
    // Atomic because the server's handler reads it while the test changes it.
    std::atomic<bool> is_closed = true;
    ScriptedSftpServer strict([&](SftpRequest& request) -> std::optional<Bytes> {
        // The folder is listed as usual, but one entry in it can't be described. It might be a
        // file, so it has to show up as a failed job and not among the entries left out.
        if (is_closed && request.type == PacketType::lstat && request.subject() == there_ / "site/unknown")
            return request.status(StatusCode::permission_denied);
        // Without an answer of its own the handler lets the request go on to the real folder,
        // which is why the contents can be compared at the end.
        return std::nullopt;
    });
    open_session("u", strict.client());
    ASSERT_TRUE(enqueue_folder(queue_, folder(Download, here_ / "copy", there_ / "site", "u")));
    await_all(queue_);
    const auto jobs = queue_.list_all_jobs();
    EXPECT_EQ(jobs.back().errorMessage, "IO error: Failed to inspect remote entry: Permission denied");
    is_closed = false;
    ASSERT_TRUE(queue_.retry_job(jobs.back().jobId));
    EXPECT_EQ(outcome(jobs.back().jobId), "completed");
    EXPECT_EQ(content_of(here_ / "copy/known") + content_of(here_ / "copy/unknown"), "12");
}

TEST_F(Folders, ALinkToAFileArrivesAsThatFile) {
    put(there_ / "outside", "12345");
    create_directory(there_ / "site");
    create_symlink(there_ / "outside", there_ / "site/link");
    // The size is that of the file behind the link, five bytes, and not that of the link.
    EXPECT_EQ(enqueue_folder(queue_, folder(Download, here_.path(), there_ / "site"))->totalBytes, 5);
    await_all(queue_);
    EXPECT_FALSE(is_symlink(here_ / "link"));
    EXPECT_EQ(content_of(here_ / "link"), "12345");
}

TEST_F(Folders, ALinkWhoseTargetGetsNoAnswerIsNotLeftOutQuietly) {
    create_symlink(there_ / "file", there_ / "link");
    ScriptedSftpServer dying([&](SftpRequest& request) {
        // A link is followed with stat to see whether a file lies behind it. A lost connection at
        // that point says nothing about the link, so it must not pass for a broken one: the whole
        // folder is refused.
        if (request.type == PacketType::stat && request.subject() == there_ / "link")
            dying.hang_up();
        return std::nullopt;
    });
    open_session("d", dying.client());
    EXPECT_EQ(refusal(Download, here_.path(), there_.path(), "d"),
              "IO error: Failed to inspect remote entry: The connection to the server was lost");
}

TEST_F(Folders, AWalkAsksAboutManyEntriesAtOnce) {
    for (int i = 0; i < 100; ++i)
        put(there_ / std::to_string(i), "");
    ScriptedSftpServer slow([](SftpRequest& request) {
        // An empty answer keeps the request waiting until the test passes it on, so the questions
        // pile up as far as the walk lets them.
        return request.type == PacketType::lstat ? std::optional(Bytes()) : std::nullopt;
    });
    const auto client = slow.client();
    std::size_t reported = 0;
    std::jthread walk([&] {
        // Checks that the count grows by one with each file, with no jump and no repeat.
        const auto report = [&](std::size_t files) { EXPECT_EQ(files, ++reported); };
        EXPECT_EQ(collect_remote_tree(*client, there_.path(), 100, report)->files.size(), 100);
        EXPECT_EQ(reported, 100);
    });
    slow.await(PacketType::lstat, 64);
    ASSERT_TRUE(client->real_path(".")); // all that was asked before it has come
    // The answer to real_path shows that the server has seen whatever was sent earlier. So 64 is
    // the most the walk has open at once, and not just what had arrived so far.
    EXPECT_EQ(slow.requests(PacketType::lstat).size(), 64);
    // From the 65th on, a request appears only after an earlier one was answered, so they have to
    // be passed on one by one. The thread is joined at the end of the test, before the client and
    // the server go.
    for (std::size_t i = 1; i <= 100; ++i)
        slow.pass_on(slow.await(PacketType::lstat, i));
}

TEST_F(Folders, ANameThatLeadsOutIsRefusedBeforeAnythingIsMade) {
    using namespace std::string_literals;
    // The suffix s keeps the whole of the last name; as a plain C string it would end at the zero
    // byte and be just "..".
    for (const auto& name : {"../x"s, "a/../../x"s, "..\0x"s}) {
        ScriptedSftpServer hostile([&, listed = false](SftpRequest& request) mutable -> std::optional<Bytes> {
            if (request.type == PacketType::lstat)
                return request.answer(PacketType::attributes, Attributes{.size = 1});
            // The made-up names come once, with a harmless one in front. Later reads go to the
            // real folder, which is empty, so the listing ends.
            if (request.type == PacketType::readdir && !std::exchange(listed, true))
                return request.names({{"harmless"}, {name}});
            return std::nullopt;
        });
        open_session(name, hostile.client());
        EXPECT_EQ(refusal(Download, here_ / "copy", there_.path(), name),
                  "Invalid input: Rejected unsafe remote path segment outside download directory: " + name);
        // Not even the folder copy or the harmless file may exist, so the names are checked before
        // the first thing is made.
        EXPECT_TRUE(is_empty(here_.path()));
    }
}

TEST_F(Folders, ADownloadGoesIntoNoLocalLink) {
    put(there_ / "a/b/file", "text");
    const support::TemporaryFolder elsewhere;
    create_symlink(elsewhere.path(), here_ / "link");
    // The slash at the end would make the system follow the link. The message names the path
    // without it, so the link itself was looked at.
    EXPECT_EQ(refusal(Download, here_ / "link/", there_.path()),
              "Invalid input: Refusing to download through a symbolic link: " + (here_ / "link").native());
    // The link takes the place of the first folder, of the one below it and of the file in turn.
    // The digit in front is a target folder for each case, so no case meets the link of another.
    // Below the top a link costs one job and not the whole request.
    for (const auto* link : {"2/a", "3/a/b", "4/a/b/file"}) {
        create_directories((here_ / link).parent_path());
        create_symlink(elsewhere.path(), here_ / link);
        ASSERT_TRUE(enqueue_folder(queue_, folder(Download, here_ / std::string(1, link[0]), there_.path())));
        await_all(queue_);
        EXPECT_EQ(queue_.list_all_jobs().back().errorMessage,
                  "Invalid input: Refusing to download through a symbolic link: " + (here_ / link).native());
    }
    EXPECT_TRUE(is_empty(elsewhere.path()));
}

// The rest of a folder arrives, and a folder that couldn't be made is a failure with its name, until it can
// be.
TEST_P(EitherWay, AFolderThatCannotBeMadeCostsNoMoreThanItself) {
    put(from_ / "site/taken/deep/file", "text");
    put(from_ / "site/taken/other", "more");
    put(from_ / "site/open/file", "text");
    create_symlink(Path("other"), from_ / "site/taken/link");
    put(to_ / "copy/taken", "a file");
    const auto [local, remote] =
        way_ == Upload ? std::pair(from_ / "site", to_ / "copy") : std::pair(to_ / "copy", from_ / "site");
    const auto batch = enqueue_folder(queue_, folder(way_, local, remote));
    ASSERT_TRUE(batch);
    // The two files are open/file and the folder taken, which stands as one job for all that is in
    // it. Only open counts as a folder, and the four bytes are those of open/file, since nothing
    // below taken is added up yet.
    EXPECT_EQ((std::array{batch->totalFiles, batch->totalDirectories, batch->totalBytes}),
              (std::array<std::uint64_t, 3>{2, 1, 4}));
    // The link inside taken isn't reported, for that folder is left to its own job.
    EXPECT_FALSE(batch->leftOut);
    await_all(queue_);
    EXPECT_EQ(content_of(to_ / "copy/open/file"), "text");
    const auto failed = queue_.list_all_jobs().back();
    EXPECT_EQ(destination_of(failed).path, to_ / "copy/taken");
    EXPECT_EQ(
        failed.errorMessage,
        way_ == Upload
            ? fmt::format("Invalid input: Cannot upload folder because '{}' is a file on the remote host.",
                          (to_ / "copy/taken").native())
            : fmt::format("IO error: Failed to create local directory '{}': Not a directory",
                          (to_ / "copy/taken").native()));

    std::filesystem::remove(to_ / "copy/taken");
    // The retry takes up the folder as a whole: its two files, one of them a level deeper, arrive
    // although no job had named them before.
    ASSERT_TRUE(queue_.retry_job(failed.jobId));
    EXPECT_EQ(outcome(failed.jobId), "completed");
    await_all(queue_);
    EXPECT_EQ(content_of(to_ / "copy/taken/deep/file") + content_of(to_ / "copy/taken/other"), "textmore");
}

TEST_F(Folders, ADownloadIsBoundedInEntriesAndDepth) {
    const auto client = sessions_.get_active_sftp("s").value();
    Path deepest = there_.path();
    for (int depth = 0; depth < 64; ++depth)
        deepest /= "d";
    put(deepest / "file", "");
    // 64 folders and one file are 65 entries, so a limit of 65 just holds and one of 64 is just
    // broken.
    EXPECT_EQ(collect_remote_tree(*client, there_.path(), 65)->files.size(), 1);
    EXPECT_EQ(collect_remote_tree(*client, there_.path(), 64).error().detail(),
              "Folder download stopped: more than 64 entries in " + there_.path().native());
    // This folder lies on level 65, one more than a download may have.
    create_directory(deepest / "d");
    EXPECT_EQ(refusal(Download, here_.path(), there_.path()),
              "Invalid input: Folder download stopped: deeper than 64 levels in " + there_.path().native());

    ScriptedSftpServer hostile([listed = false](SftpRequest& request) mutable -> std::optional<Bytes> {
        // A single name of 4097 bytes is over the limit of 4096 whatever stands in front of it.
        if (request.type == PacketType::readdir && !std::exchange(listed, true))
            return request.names({{std::string(4097, 'd')}});
        return std::nullopt;
    });
    EXPECT_EQ(collect_remote_tree(*hostile.client(), there_.path()).error().detail(),
              "Folder download stopped: a path longer than 4096 bytes in " + there_.path().native());

    // Many short names below a long path. The server makes them up, so they are all one.
    const Attributes folder{.permissions = S_IFDIR}, file{.permissions = S_IFREG};
    const std::string level(250, 'd');
    // The first 15 folders each hold one name of 250 bytes, so the path grows to 15 * 251 = 3765
    // bytes, still under the limit for one path. Each file below it then costs about 3767 bytes,
    // and 15,000 of them some 56 million. It is the sum that has to be bounded.
    std::vector<DirEntry> files(15'000, {.name = "f"});
    files.push_back({.name = "d"}); // with as many in it
    std::size_t depth = 0;
    bool has_listed = false;
    ScriptedSftpServer deep([&](SftpRequest& request) -> std::optional<Bytes> {
        switch (request.type) {
        case PacketType::stat: return request.answer(PacketType::attributes, folder);
        case PacketType::lstat:
            return request.answer(PacketType::attributes, request.subject().ends_with("d") ? folder : file);
        case PacketType::opendir:
            // Counts opened folders, which equals the depth because each has a single folder in
            // it. Both variables rely on one folder being read to its end before the next is
            // opened.
            ++depth;
            has_listed = false;
            return request.answer(PacketType::handle, std::string_view("handle"));
        case PacketType::readdir:
            if (std::exchange(has_listed, true))
                return request.status(StatusCode::end_of_file);
            return request.names(depth < 16 ? std::vector<DirEntry>{{level}} : files);
        case PacketType::close: return request.status(StatusCode::ok);
        default: return std::nullopt;
        }
    });
    EXPECT_EQ(collect_remote_tree(*deep.client(), "/").error().detail(),
              "Folder download stopped: too many long paths in /");
}

TEST_F(Folders, AServerCannotFillThePageWithReasons) {
    const std::string sermon(1000, 'x');
    const std::vector<DirEntry> entries(10'000, {.name = "f"});
    ScriptedSftpServer talkative(
        [&, has_listed = false](SftpRequest& request) mutable -> std::optional<Bytes> {
            if (request.type == PacketType::lstat)
                return request.status(StatusCode::permission_denied, sermon);
            if (request.type == PacketType::readdir && !std::exchange(has_listed, true))
                return request.names(entries);
            return std::nullopt;
        });
    // Uncut, 10,000 reasons of 1000 bytes would be ten million bytes.
    const auto unread = collect_remote_tree(*talkative.client(), there_.path())->unread;
    std::size_t bytes = 0, whole = 0;
    for (const auto& entry : unread) {
        bytes += entry.reason.display().size();
        whole += entry.reason.display().ends_with("xxx");
    }
    // No entry may be lost, even if its reason is cut. More than 1000 reasons stay whole, which
    // takes over a million bytes, so less than half a million is left for the others.
    EXPECT_EQ(unread.size(), entries.size());
    EXPECT_GT(whole, 1000);
    EXPECT_LT(bytes, 1'500'000);
}

TEST_F(Folders, AnUploadIsRefusedBeforeAnythingIsMadeThere) {
    put(here_ / "linked/a/file", "");
    // Its target lies within the same folder, and still the link is refused.
    create_symlink(here_ / "linked/a/file", here_ / "linked/a/link");
    EXPECT_EQ(refusal(Upload, here_ / "linked", there_ / "copy"),
              "Invalid input: Folder upload does not support symbolic links: " +
                  (here_ / "linked/a/link").native());
    create_directory(here_ / "piped");
    ::mkfifo((here_ / "piped/pipe").c_str(), 0600);
    EXPECT_EQ(refusal(Upload, here_ / "piped", there_ / "copy"),
              "Invalid input: Folder upload only supports regular files and directories: " +
                  (here_ / "piped/pipe").native());
    EXPECT_TRUE(is_empty(there_.path()));
}

TEST_F(Folders, AnUploadLeavesOutLinksAndPipesIfThatIsAskedFor) {
    put(here_ / "outside/secret", "secret");
    put(here_ / "site/sub/file", "text");
    create_symlink(here_ / "outside", here_ / "site/sub/to a folder");
    create_symlink(here_ / "outside/secret", here_ / "site/to a file");
    ::mkfifo((here_ / "site/pipe").c_str(), 0600);
    // The names are relative to the folder asked for and sorted. Both links count, whether they
    // lead to a folder or a file.
    const auto left_out = R"({"links":2,"others":1,"names":["pipe","sub/to a folder","to a file"]})";
    const auto text =
        fmt::format(R"({{"sessionId":"s","localPath":"{}/site","remotePath":"{}/site","leavesOut":true}})",
                    here_.path().native(), there_.path().native());
    const auto answer = call("sftp_enqueue_directory_upload", text);
    EXPECT_TRUE(answer.ends_with(std::string(R"(,"leftOut":)") + left_out + '}')) << answer;
    await_all(queue_);
    EXPECT_EQ(content_of(there_ / "site/sub/file"), "text");
    // The folder site, its folder sub and the one file: nothing stands in for what was left out.
    EXPECT_EQ(std::distance(std::filesystem::recursive_directory_iterator(there_.path()), {}), 3);
}

TEST_F(Folders, AnUploadGoesOnBehindAColleaguesLink) {
    put(here_ / "www/index.html", "new");
    put(here_ / "www/uploads/deep/file", "new");
    create_directory(there_ / "disk");
    create_directory(there_ / "www");
    create_symlink(there_ / "disk", there_ / "www/uploads");
    // An upload follows a link on the server even if it belongs to someone else, whereas a
    // download refuses links in its local target.
    ASSERT_EQ(::lchown((there_ / "www/uploads").c_str(), 1001, 1001), 0);
    ASSERT_TRUE(enqueue_folder(queue_, folder(Upload, here_ / "www", there_ / "www")));
    await_all(queue_);
    EXPECT_EQ(content_of(there_ / "www/index.html") + content_of(there_ / "disk/deep/file"), "newnew");
}

TEST_F(Folders, AnUploadNeedsItsTopFolderThere) {
    put(here_ / "a/file", "");
    put(there_ / "a", "a file");
    EXPECT_EQ(refusal(Upload, here_ / "a", there_ / "a"),
              fmt::format("Invalid input: Cannot upload folder because '{}' is a file on the remote host.",
                          (there_ / "a").native()));
    // An upload makes the top folder but not a missing one above it; a download does make those,
    // as new/copy in an earlier test shows.
    EXPECT_EQ(refusal(Upload, here_.path(), there_ / "no/parent"),
              "IO error: Failed to create remote directory: No such file");
}

TEST_F(Folders, ALocalWalkEndsWhenNobodyWantsItAnyMore) {
    create_directories(here_ / "a/b/c");
    int looks = 0;
    const auto tree = collect_local_tree(here_.path(), [&]() -> Result<void, AppError> {
        // The second look fails. The walk must hand on that very error and not look a third time,
        // though there are more folders below.
        if (++looks == 2)
            return Fail(AppError::NotFound("SFTP session s"));
        return {};
    });
    EXPECT_EQ(tree.error().display(), "Not found: SFTP session s");
    EXPECT_EQ(looks, 2);
}

TEST_F(Transfers, AFolderGoesOnAsTheUserWithWhomItBegan) {
    for (const auto* name : {"a", "b", "c", "d"})
        put(here_ / "site" / name, name);
    // With two files held halfway, the session is sure to change its user while the batch is under
    // way.
    server_.hold(there_ / "site/a");
    server_.hold(there_ / "site/b");
    ASSERT_TRUE(enqueue_folder(queue_, folder(Upload, here_ / "site", there_ / "site")));
    server_.await_held(there_ / "site/a");
    server_.await_held(there_ / "site/b");
    support::ScriptedSftpServer root;
    sessions_.get_session("s").value()->set_elevated(
        std::make_shared<ElevatedBackend>(elevation::RootAccess{}, root.client()));
    server_.release(there_ / "site/a");
    server_.release(there_ / "site/b");
    for (const auto& job : queue_.list_all_jobs())
        EXPECT_EQ(outcome(job.jobId), "completed");
    EXPECT_EQ(content_of(there_ / "site/d"), "d");
    // The root server must not have been asked to open a single file: the batch keeps the
    // connection it began with, unlike a retry, which takes the session's rights of its own time.
    EXPECT_TRUE(root.requests(PacketType::open).empty());
    sessions_.get_session("s").value()->clear_elevation();
}

} // namespace velith::sftp
