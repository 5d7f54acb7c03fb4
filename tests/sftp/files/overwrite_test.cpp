/*
 * Checks what saving over a remote file leaves behind: its text, owner, group and mode, and
 * whatever lies beside it, also when a step of the save fails. A test plants files in a local
 * folder, connects a client with use(), saves through sftp_write_file, and compares the answer and
 * the folder with what it expects. A script sees a request first and either answers it or returns
 * nullopt to let it, perhaps changed, go on to the server. The cases cover replacement in one
 * step, two renames with the original moved aside, and writing into the old file itself.
 */
#include "file_commands.h"
#include "support/moved_clock.h"

#include <future>

namespace velith::sftp {
namespace {

// A save without "replaces" answers null, one with it answers the new stamp as JSON, and a failure
// comes back as its text, so the tests can compare strings.
struct Saving : FileCommands {
    std::string save(const std::string& name, const std::string& content = "new") {
        return call("sftp_write_file", path(name), R"("content":)" + json::to_text(content));
    }

    // The tree is compared too, so a temp file or a moved original that is left behind fails the
    // test even if the text is right.
    void expect_only_the_original() const {
        EXPECT_EQ(tree(), Names{"file"});
        EXPECT_EQ(content_of("file"), "old");
    }

    const std::string failed = "Failed to write file: IO error: ";
    const std::string full = "Failed to write content: The server's disk may be full";
};

// Extended requests share one packet type, so the name of the extension has to tell them apart.
bool is_posix_rename(const SftpRequest& request) {
    return request.type == PacketType::extended && request.subject() == "posix-rename@openssh.com";
}

// Refuses to rename in one step, and the requests of a type that come at these places, counted from 1.
ScriptedSftpServer::Script refusing(PacketType type, std::set<int> places) {
    // The count lives in the script itself and goes on over all requests of one server, so a test
    // that needs a fresh count makes a new script.
    return [=, seen = 0](SftpRequest& request) mutable -> std::optional<Bytes> {
        // The count rises only for requests of the given type. With rename and {2}, the first
        // rename, which moves the original aside, passes, and the second, from the temp file to
        // the target, is refused. A place of 0 never matches.
        if (is_posix_rename(request) || (request.type == type && places.contains(++seen)))
            return request.status(StatusCode::failure, "No");
        return std::nullopt;
    };
}

TEST_F(Saving, KeepsModeAndOwnerAndLeavesNothingBeside) {
    for (const mode_t mode : {0640, 06755}) {
        // The mode is set after the owner, because chown can clear the set-user-ID and
        // set-group-ID bits of 06755.
        ASSERT_EQ(::chown(put("file", "an old and longer text").c_str(), 12, 34), 0);
        ::chmod(path("file").c_str(), mode);
        EXPECT_EQ(save("file"), "null");
        // The old text is longer than the new one, so a tail left by writing without truncation
        // would show here.
        EXPECT_EQ(content_of("file"), "new");
        const auto status = status_of("file");
        EXPECT_EQ(std::tie(status.st_mode, status.st_uid, status.st_gid),
                  std::tuple(S_IFREG | mode, 12u, 34u));
        EXPECT_EQ(tree(), Names{"file"});
    }
}

TEST_F(Saving, WhileItIsWrittenNobodyReadsTheFileWhoMayNotReadTheOldOne) {
    for (const bool may_give_away : {true, false}) {
        // Group 34 may read this file and others may not, so the temp file must not be open to
        // more people than that at any time.
        ASSERT_EQ(::chown(put("file", "old").c_str(), 0, 34), 0);
        ::chmod(path("file").c_str(), 04740);
        // Zero stands for "not seen yet". The script sets it while the test's thread waits in
        // save(), hence the atomic.
        std::atomic<mode_t> mode = 0;
        // Place 0 refuses nothing, and place 1 refuses the first fsetstat, as a server does that
        // won't let the file be given to another owner or group.
        ScriptedSftpServer server([&, refuse = refusing(PacketType::fsetstat, {may_give_away ? 0 : 1})](
                                      SftpRequest& request) mutable {
            // Looks at the temp file when the first write arrives, before any text is in it, and
            // keeps that first mode.
            for (const auto& name : tree())
                if (request.type == PacketType::write && name != "file" && mode == 0)
                    mode = status_of(name).st_mode & ALLPERMS;
            return refuse(request);
        });
        use(server.client());
        EXPECT_EQ(save("file"), "null");
        // Of 04740 only the owner's 0700 is there during the write; the group's read bit and the
        // set-user-ID bit are held back.
        EXPECT_EQ(mode, 0700u);
        EXPECT_EQ(status_of("file").st_gid, 34u);
    }
}

TEST_F(Saving, MakesAFileOfFreeNamesAndOfLinks) {
    put("target", "old");
    fs::create_symlink("target", path("link"));
    fs::create_symlink("missing", path("broken"));
    // These are a name that is free, a link to a file, and a link that leads nowhere.
    for (const auto& [name, content] : {std::pair{"free", ""}, {"link", "a"}, {"broken", "b"}}) {
        EXPECT_EQ(save(name, content), "null");
        EXPECT_TRUE(S_ISREG(status_of(name).st_mode)) << name;
        EXPECT_EQ(content_of(name), content);
    }
    // Each link has been replaced by a file of its own; writing through it would have changed
    // target, or made a file named missing.
    EXPECT_EQ(content_of("target"), "old");
    EXPECT_EQ(tree(), (Names{"free", "link", "broken", "target"}));
}

TEST_F(Saving, TheNameIsNeverFreeWhereTheServerCanRenameInOneStep) {
    put("file", "old");
    // The script answers nothing itself. It looks at the folder before each request goes on, so a
    // gap between two steps of the save would be noticed.
    ScriptedSftpServer server([&](SftpRequest&) {
        EXPECT_TRUE(fs::exists(path("file")));
        return std::nullopt;
    });
    use(server.client());
    EXPECT_EQ(save("file"), "null");
    EXPECT_EQ(content_of("file"), "new");

    // The shell takes the word after its script as $0, here the server program, and -P makes that
    // refuse posix-rename. The save then has to do without the single step.
    const SftpServer without(R"(exec sh -c 'exec "$0" -P posix-rename')");
    EXPECT_FALSE(without.client->can_replace());
    use(without.client);
    EXPECT_EQ(save("file", "newer"), "null");
    EXPECT_EQ(content_of("file"), "newer");
}

TEST_F(Saving, LosesNoTextButTheOneThatItsWriterKnows) {
    // Long enough that the save relies on size and date where they settle the matter, as the cases
    // with is_read false show.
    const std::string large(100'000, 'x');
    const auto changed = failed + "Failed to replace the old file: somebody has changed it meanwhile";
    const auto gone = failed + "Failed to replace the old file: somebody has deleted or moved it meanwhile";

    // Each case pairs the text the writer last knew with what is there now. Short files are read
    // even if the date agrees, which finds "two" in place of "old" with equal size and date. Large
    // ones are read only if the size agrees and the date doesn't: one more byte is refused unread,
    // while substr(1) + "y" keeps 100,000 bytes and must be read to be told apart.
    const struct {
        std::string known;
        std::optional<std::string> there;
        time_t date; // of what is there; the known text had 1000
        // Empty where the save must succeed.
        std::string failure;
        bool is_read = true;
    } cases[] = {
        {"old", "old", 1000, ""},
        {"old", "old", 2000, ""},
        {"old", "new", 2000, ""}, // a save whose answer was lost
        {"old", "two", 1000, changed},
        {"old", "older", 1000, changed},
        {"old", "", 2000, changed},
        {"old", std::nullopt, 0, gone, false},
        {large, large, 1000, "", false},
        {large, large, 2000, ""},
        {large, large.substr(1) + "y", 2000, changed},
        {large, large + "y", 2000, changed, false},
    };

    // Without new files the save has to write into the old one, and the same check must come
    // before that.
    for (const bool takes_new_files : {true, false}) {
        for (const auto& [known, there, date, failure, is_read] : cases) {
            SCOPED_TRACE(
                fmt::format("{} {} {}", takes_new_files, there.value_or("(none)").substr(0, 9), date));
            // The round before may have left a file, and one case needs the name to be free.
            fs::remove(path("file"));
            // The first is the time of access, the second that of modification.
            const timeval times[] = {{date, 0}, {date, 0}};
            if (there)
                ::utimes(put("file", *there).c_str(), times);
            ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
                const bool is_refused = !takes_new_files && request.subject().ends_with(".tmp");
                return is_refused ? std::optional(request.status(StatusCode::permission_denied))
                                  : std::nullopt;
            });
            use(server.client());
            // Built here from the known text, as if the writer had read it at second 1000.
            auto stamp = Stamp::of(as_bytes(known));
            stamp.modified = 1000;
            const auto save_over = [&](const std::string& stamp) {
                return call("sftp_write_file", path("file"), R"("content":"new","replaces":)" + stamp);
            };
            const auto answer = save_over(json::to_text(stamp));
            // Only the check reads the file during a save, so a read request shows that size and
            // date were not enough.
            EXPECT_EQ(!server.requests(PacketType::read).empty(), is_read);
            if (!failure.empty()) {
                EXPECT_EQ(answer, failure);
                // A refused save must leave the other person's text as it was.
                EXPECT_EQ(there ? content_of("file") : "", there.value_or(""));
                continue;
            }
            EXPECT_EQ(content_of("file"), "new");
            // The answer is the stamp to send as "replaces" with the next save, so it must fit the
            // file as it now is on the server.
            const auto next = json::read<Stamp>(answer).value();
            EXPECT_EQ(next.modified, status_of("file").st_mtim.tv_sec);
            EXPECT_EQ(next.digest, Stamp::of(as_bytes("new")).digest);
        }
    }
}

TEST_F(Saving, WhatOnlyRootMayReadIsNotTakenForChanged) {
    ::chmod(put("file", "old").c_str(), 0600);
    // Nobody may enter the folder, but neither make a file in it nor read the one there. The check
    // can't compare texts, and the answer must name the missing permission instead of a change.
    fs::permissions(folder.path(), fs::perms(0755));
    use(SftpServer(SftpServerProcess::as_nobody).client);
    const auto known = json::to_text(Stamp::of(as_bytes("old")));
    EXPECT_EQ(call("sftp_write_file", path("file"), R"("content":"new","replaces":)" + known),
              failed + "Failed to create temp file: Permission denied");
}

TEST_F(Saving, TakesTheLongestNames) {
    // One byte and 127 characters of two bytes make 255, the longest name that common Linux file
    // systems take. A temp name that only added something to it would be refused.
    std::string name = "x";
    while (name.size() < 255)
        name += "ü";
    put(name, "old");
    EXPECT_EQ(save(name), "null");
    EXPECT_EQ(content_of(name), "new");
}

TEST_F(Saving, NeverMovesAFolderAside) {
    fs::create_directory(path("folder"));
    put("folder/inside");
    // A plain rename moves a folder as readily as a file, so the save has to find out what it is
    // before it moves anything.
    EXPECT_EQ(save("folder"), failed + "Failed to move the original file aside: it is a folder");
    EXPECT_EQ(tree(), (Names{"folder", "folder/inside"}));
}

TEST_F(Saving, AFullDiskLeavesTheOriginal) {
    put("file", "old");
    use(SftpServer(SftpServerProcess::with_small_disk).client);
    // Neither size fits, and after each failure the part already written must be gone again.
    for (const std::size_t size : {110'000, 3'000'000}) {
        EXPECT_EQ(save("file", std::string(size, 'x')), failed + full);
        expect_only_the_original();
    }
}

TEST_F(Saving, OnAFullDiskTheNewTextGetsTheOldOnesPlace) {
    use(SftpServer(SftpServerProcess::with_full_disk(folder.path())).client);
    const auto read = [&] { return json::read<std::string>(call("sftp_read_file", path("file"))).value(); };
    // The second text is shorter than the first, so the file must also shrink when it is written
    // in place.
    for (const auto* text : {"new and longer", "new"}) {
        EXPECT_EQ(save("file", text), "null");
        EXPECT_EQ(read(), text);
    }
    // What doesn't fit in the old file's place either must leave the text that was there.
    EXPECT_EQ(save("file", std::string(10'000, 'x')), failed + full);
    EXPECT_EQ(read(), "new");
    // A free name has no old text whose place could be used, so this fails however short the text
    // is.
    EXPECT_EQ(save("another"), failed + full);
}

// Some servers know only the size of a closed file, and some drives compress texts or keep only one byte of a
// line's end.
TEST_F(Saving, ATextThatIsShorterOnTheServerIsSavedAllTheSame) {
    // The save sends 10 bytes, the server reports 2, and without the carriage returns it keeps 8.
    // None of these differences may count as a failed write.
    const std::string text = "one\r\ntwo\r\n";
    for (const bool keeps_ends : {true, false}) {
        put("file", "old");
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            if (request.type == PacketType::fstat)
                return request.answer(PacketType::attributes, Attributes{.size = 2});
            // The whole text comes in one write at offset 0, so the packet can be rebuilt with the
            // shorter text under the same handle. As the script returns nullopt, the changed
            // packet goes on to the server.
            if (request.type == PacketType::write && !keeps_ends)
                request.packet =
                    request.answer(request.type, request.subject(), 0ul, std::string_view("one\ntwo\n"));
            return std::nullopt;
        });
        use(server.client());
        EXPECT_EQ(save("file", text), "null");
        EXPECT_EQ(content_of("file"), keeps_ends ? text : "one\ntwo\n");
    }
}

TEST_F(Saving, SomebodyElsesFileStaysTheirsAndIsWrittenOnlyByWhoeverMay) {
    put("file", "old");
    const auto known = json::to_text(Stamp::of(as_bytes("old")));
    ScriptedSftpServer emptying(ScriptedSftpServer::empty_what_is_opened, SftpServerProcess::as_nobody);
    const auto emptying_client = emptying.client();
    for (const auto& client : {SftpServer(SftpServerProcess::as_nobody).client, emptying_client}) {
        use(client);
        // In the first folder nobody may create and rename files, in the one with the sticky bit
        // create them but not rename or remove those of others, and in the last do neither.
        for (const auto folder_mode : {0777, 01777, 0755}) {
            for (const mode_t mode : {0666, 0644}) {
                put("file", "old");
                ASSERT_EQ(::chown(path("file").c_str(), 0, 34), 0);
                ::chmod(path("file").c_str(), mode);
                fs::permissions(folder.path(), fs::perms(folder_mode));
                const auto answer =
                    call("sftp_write_file", path("file"), R"("content":"new","replaces":)" + known);
                // The last digit decides, as the file belongs to root: others may write with 6 and
                // only read with 4.
                const bool may_write = mode == 0666;
                EXPECT_EQ(answer.starts_with("{"), may_write) << answer;
                EXPECT_EQ(content_of("file"), may_write ? "new" : "old");
                EXPECT_EQ(status_of("file").st_mode, S_IFREG | mode);
                // A new file made by nobody would not keep root's group 34, so this shows that the
                // old file itself was written.
                EXPECT_EQ(status_of("file").st_gid, 34u);
                fs::remove(path("file"));
                for (const auto& name :
                     tree()) // what this server can't take back in a folder with the sticky bit
                    fs::remove(path(name));
            }
        }
    }
}

TEST_F(Saving, WhicheverStepIsRefusedTheOriginalStays) {
    put("file", "old");
    // Since refusing() also refuses the one-step rename, the save takes the way with two renames.
    // The second is the one that brings the temp file to its name, and after its refusal a third
    // has to bring the original back.
    for (const auto& [type, places, text] :
         {std::tuple{PacketType::lstat, std::set{1}, "Failed to create temp file"},
          {PacketType::write, {1, 2}, "Failed to write content"}, // also in the old file's place
          {PacketType::close, {1}, "Failed to close temp file"},
          {PacketType::rename, {2}, "Failed to rename temp file to target"}}) {
        ScriptedSftpServer server(refusing(type, places));
        use(server.client());
        EXPECT_EQ(save("file"), failed + text + ": No");
        expect_only_the_original();
    }
}

TEST_F(Saving, AMountedFileIsWrittenItself) {
    // What put() writes lies under the mount, so the text is read through the server.
    const auto file = put("file", "hidden by the mount");
    const auto read = [&] { return json::read<std::string>(call("sftp_read_file", file)).value(); };
    // A mount point can't be renamed or replaced, so both ways of replacing fail and the save must
    // write into the file.
    for (const auto* options : {"", "-P posix-rename"}) {
        use(SftpServer(SftpServerProcess::with_mounted(file, "true", options)).client);
        EXPECT_EQ(save("file"), "null");
        EXPECT_EQ(read(), "new");
        EXPECT_EQ(tree(), Names{"file"});
    }

    // SFTP has no status of its own for a read-only file system, so the server can say no more
    // than Failure.
    use(SftpServer(SftpServerProcess::with_mounted(file, "mount -o remount,bind,ro " + file)).client);
    const auto refused = failed + "Failed to write content: Failure";
    EXPECT_EQ(save("file"), refused);
    EXPECT_EQ(read(), "old");

    use(SftpServer(SftpServerProcess::with_mounted(file)).client);
    EXPECT_EQ(save("file", std::string(2'000'000, 'x')), failed + full); // there is room for 1 MB
    EXPECT_EQ(read(), "old");
    EXPECT_EQ(tree(), Names{"file"});
}

TEST_F(Saving, AnEmptiedLogStaysTheFileThatAProgramWrites) {
    put("file", "old");
    // The second name stands for the program's open file. Had the save put a new file in place,
    // "held" would still contain the old text.
    fs::create_hard_link(path("file"), path("held"));
    EXPECT_EQ(save("file", ""), "null");
    EXPECT_EQ(content_of("held"), "");
}

TEST_F(Saving, AFileInAFolderThatTakesNoOtherIsWrittenItself) {
    // Servers give different reasons for the same refusal, and each of them must lead to writing
    // the old file itself.
    for (const auto refusal :
         {StatusCode::permission_denied, StatusCode::no_such_file, StatusCode::failure}) {
        put("file", "old");
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            if (request.type == PacketType::open && request.subject().ends_with(".tmp"))
                return request.status(refusal);
            // Some servers name another mode for an open file than for its path.
            if (request.type == PacketType::fstat)
                return request.answer(PacketType::attributes, Attributes{.permissions = S_IFREG | 0777});
            return std::nullopt;
        });
        use(server.client());
        EXPECT_EQ(save("file"), "null");
        EXPECT_EQ(content_of("file"), "new");
    }
}

TEST_F(Saving, AnOriginalThatCanNeitherReturnNorGoStaysHidden) {
    put("file", "old");
    // The first rename moves the original aside, the second should bring the new text to its name,
    // and the third should bring the original back.
    ScriptedSftpServer no_way_back(refusing(PacketType::rename, {2, 3}));
    use(no_way_back.client());
    EXPECT_EQ(save("file"), failed + "Failed to rename temp file to target: No");
    // The temp file is gone, so the one entry left is the original under its other name. Without
    // an entry the next line would have nothing to read.
    ASSERT_EQ(tree().size(), 1u);
    EXPECT_EQ(content_of(*tree().begin()), "old");

    fs::rename(path(*tree().begin()), path("file"));
    // The new text is in place before the original is removed, so a refusal here no longer makes
    // the save fail.
    ScriptedSftpServer no_removal(refusing(PacketType::remove, {1}));
    use(no_removal.client());
    EXPECT_EQ(save("file"), "null");
    EXPECT_EQ(content_of("file"), "new");
    // The leftover original comes before "file" in the tree.
    EXPECT_EQ(content_of(*tree().begin()), "old");
}

TEST_F(Saving, AStepThatIsDoneTooLateCostsNeitherTheOriginalNorItsMode) {
    static support::MovedClock clock; // the sessions keep their clients until the test has ended
    put("file", "old");
    for (const auto& [type, text] : {std::pair{PacketType::lstat, "Failed to create temp file"},
                                     {PacketType::open, "Failed to create temp file"},
                                     {PacketType::rename, "Failed to move the original file aside"}}) {
        // Only the first request of the type is late. Those that follow, with which the save
        // cleans up, are answered as usual.
        ScriptedSftpServer server([&, was_late = false](SftpRequest& request) mutable {
            if (is_posix_rename(request))
                return std::optional(request.status(StatusCode::failure));
            const bool is_late = request.type == type && !std::exchange(was_late, true);
            // The server does make the temp file, but the client doesn't hear of it and must
            // remove it all the same.
            if (is_late && type == PacketType::open)
                put(fs::path(request.subject()).filename());
            if (is_late && type == PacketType::rename) {
                auto fields = request.fields();
                // Each call takes the next name from the packet, so the old name must be fetched
                // before the new one.
                const auto here = [&] { return path(fs::path(fields.text()).filename()); };
                const auto from = here();
                fs::rename(from, here());
            }
            return is_late ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
        });
        const auto client = server.client(clock);
        use(client);
        // The save blocks until its request times out, so it needs a thread of its own while this
        // one moves the clock.
        auto saving = std::async(std::launch::async, [&] { return save("file"); });
        server.await(type);
        // The clock may jump only when the client is waiting for the answer, so that the ten
        // seconds count against this request.
        support::settle(*client);
        clock.move_by(std::chrono::seconds(10));
        EXPECT_EQ(saving.get(), failed + text + ": The host stopped responding");
        // After a late open the temp file must be gone, and after a late rename the original must
        // be back under its name.
        expect_only_the_original();
    }
}

} // namespace
} // namespace velith::sftp
