/*
 * Checks that sftp_delete removes what was named, with all that is in it, and nothing that a link
 * or a swapped folder leads to. The tests plant trees in a local folder, delete through the
 * command and compare what is left. Where somebody interferes, a script changes the folder between
 * two requests, just before the server carries one out. A folder is first listed and then opened
 * again for deletion, so swaps are tried at both stages. Further cases cover missing permissions,
 * limits on size, and how many removals run at once.
 */
#include "file_commands.h"
#include "utils/file_lists.h"

#include <future>

namespace velith::sftp {
namespace {

struct Deleting : FileCommands {
    std::string remove(const std::string& name) { return call("sftp_delete", path(name)); }

    // With the folders on its way.
    void plant(const std::string& name) const {
        fs::create_directories(fs::path(path(name)).parent_path());
        put(name);
    }
};

TEST_F(Deleting, NeitherNothingNorEverything) {
    session_id_ = "unknown"; // should the check fail, nothing can happen
    // The last one is a space outside ASCII, which must count as blank too.
    for (const auto* blank : {"", " \t", "\u3000"})
        EXPECT_EQ(call("sftp_delete", blank),
                  "Failed to delete: Invalid input: Delete requires a remote path.");
    // The spaces around the slash are dropped for this check only; the next test shows that they
    // otherwise belong to the name.
    for (const auto* root : {"/", "///", " / "})
        EXPECT_EQ(call("sftp_delete", root),
                  "Failed to delete: Invalid input: Refusing to delete the remote root directory.");
}

TEST_F(Deleting, WhiteSpaceBelongsToTheName) {
    plant("a/kept");
    plant("a /gone");
    // If the name were trimmed, this would delete "a" and the file in it.
    EXPECT_EQ(remove("a "), "null");
    EXPECT_EQ(remove("a "), "Failed to delete: IO error: Failed to get metadata: No such file");
    EXPECT_EQ(tree(), (Names{"a", "a/kept"}));
}

TEST_F(Deleting, LinksGoAndWhatTheyLeadToStays) {
    plant("target/kept");
    // With a slash at its end the system takes a link for the folder it leads to, so the slashes
    // must go before the path is used.
    for (const auto* name : {"link", "link/", "link//"}) {
        fs::create_directory_symlink("target", path("link"));
        EXPECT_EQ(remove(name), "null");
        ASSERT_EQ(tree(), (Names{"target", "target/kept"})) << name;
    }
}

TEST_F(Deleting, AFolderGoesWithAllThatIsInIt) {
    plant("target/kept");
    // The name with \xe9 is not valid UTF-8 and must go back to the server byte for byte.
    for (const auto* name : {"tree/a/b/c/deep", "tree/caf\xe9/caf\xe9", "tree/.hidden"})
        plant(name);
    // More than the 64 removals that run at once, so later ones must follow as answers come in.
    for (int i = 0; i < 300; ++i)
        plant("tree/many/" + std::to_string(i));
    fs::create_directory(path("tree/empty"));
    // This link has to be removed like a file; entering it would delete target/kept.
    fs::create_directory_symlink(path("target"), path("tree/a/link"));
    ::mkfifo(path("tree/pipe").c_str(), 0600);
    EXPECT_EQ(remove("tree/"), "null");
    EXPECT_EQ(tree(), (Names{"target", "target/kept"}));
}

TEST_F(Deleting, AFolderThatHasTakenAFilesPlaceStays) {
    plant("was-a-file/kept");
    // The caller saw a file in its listing and asked for that. Deleting a folder instead would
    // take more than anybody agreed to.
    EXPECT_TRUE(call("sftp_delete", path("was-a-file"), R"("listedAsFile":true)").contains(became_folder));
    EXPECT_EQ(tree(), (Names{"was-a-file", "was-a-file/kept"}));
    EXPECT_EQ(call("sftp_delete", path("was-a-file/kept"), R"("listedAsFile":true)"), "null");
    EXPECT_EQ(tree(), Names{"was-a-file"});
}

TEST_F(Deleting, ALinkThatTakesAFoldersPlaceIsNotEntered) {
    plant("target/kept");
    fs::create_directories(path("tree/inner"));
    // The swap comes just before the first request for the inner folder is carried out, so
    // whatever the listing of "tree" said of it is out of date. The check for a link keeps it from
    // being done twice.
    ScriptedSftpServer server([&](SftpRequest& request) {
        if (request.subject() == path("tree/inner") && !fs::is_symlink(request.subject())) {
            fs::remove(path("tree/inner"));
            fs::create_directory_symlink(path("target"), path("tree/inner"));
        }
        return std::nullopt;
    });
    use(server.client());
    // The link is found to be one and removed as such, so the deletion succeeds.
    EXPECT_EQ(remove("tree"), "null");
    EXPECT_EQ(tree(), (Names{"target", "target/kept"}));
}

// Whoever may write to the folder above can do that at any moment after somebody has seen the listing.
TEST_F(Deleting, AFolderStaysWhenALinkHasTakenThePlaceOfTheOneAbove) {
    plant("home/folder/kept");
    fs::create_directory_symlink("home", path("shared"));
    // The path leads through a link, so the server names the opened folder home/folder and not as
    // asked, and the deletion stops there.
    EXPECT_TRUE(remove("shared/folder").ends_with(folder_moved));
    // The link is gone whenever velith looks at the folder, and there again for each request inside.
    ScriptedSftpServer server([&](SftpRequest& request) {
        // A look at "shared" itself finds nothing suspicious, so only the place of the opened
        // folder can give the link away.
        if (request.subject() == path("shared"))
            fs::remove(path("shared"));
        else if (request.subject().starts_with(path("shared/")) && !fs::exists(path("shared")))
            fs::create_directory_symlink("home", path("shared"));
        return std::nullopt;
    });
    use(server.client());
    EXPECT_NE(remove("shared/folder"), "null");
    EXPECT_TRUE(tree().contains("home/folder/kept"));
}

// The system may name an open folder otherwise than somebody has typed it.
TEST_F(Deleting, WorksOnADriveThatIgnoresCase) {
    plant("Tree/inner/gone");
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        // Both names have the same length, so the bytes can be exchanged within the packet without
        // touching its length fields.
        const auto typed = path("tree"), real = path("Tree");
        // The first packet of a session carries no path.
        if (request.type == PacketType::init || !request.subject().starts_with(typed))
            return std::nullopt;
        const auto at = std::ranges::search(request.packet, as_bytes(typed));
        std::ranges::copy(as_bytes(real), at.begin());
        return std::nullopt;
    });
    use(server.client());
    // The server names the folder "Tree" when asked for "tree", and that difference alone must not
    // count as a moved folder.
    EXPECT_EQ(remove("tree"), "null");
    EXPECT_EQ(tree(), Names{});
}

TEST_F(Deleting, StaysInItsFolderWhoeverPutsALinkInItsPlace) {
    plant("target/kept");
    // The swap happens before the folder is opened, while it is listed, or when something in it is
    // about to be removed.
    for (const auto type : {PacketType::opendir, PacketType::readdir, PacketType::remove}) {
        plant("tree/inner/kept");
        bool is_inside = false, is_swapped = false;
        ScriptedSftpServer server([&](SftpRequest& request) {
            // Requests before the inner folder is first opened don't count, so that the readdir or
            // remove that triggers the swap belongs to a later moment. The opendir itself already
            // counts.
            is_inside =
                is_inside || (request.type == PacketType::opendir && request.subject() == path("tree/inner"));
            if (is_inside && request.type == type && !std::exchange(is_swapped, true)) {
                // The inner folder and target each hold a file named "kept", so a removal by path
                // alone would now hit the wrong one.
                fs::rename(path("tree/inner"), path("moved"));
                fs::create_directory_symlink(path("target"), path("tree/inner"));
            }
            return std::nullopt;
        });
        use(server.client());
        EXPECT_NE(remove("tree"), "null");
        // Without this the test would also pass if the awaited request never came.
        EXPECT_TRUE(is_swapped);
        EXPECT_TRUE(tree().contains("target/kept"));
        // This removes the link in the tree without following it, so target stays for the next
        // round.
        fs::remove_all(path("tree"));
        fs::remove_all(path("moved"));
    }
}

// Each folder is opened once to list it, and once more to delete in it.
TEST_F(Deleting, StaysInItsFolderWhenThatCannotBeOpenedAgain) {
    plant("target/kept");
    const auto inner = path("tree/inner");
    const auto deep = make_folder_too_deep_to_name(1001);
    // Each entry spoils the second opening of the inner folder in its own way; the first, for the
    // listing, has gone well by then.
    const std::pair<const char*, ScriptedSftpServer::Script> hindrances[] = {
        {"it is gone",
         [&](auto&) {
             fs::rename(inner, path("moved"));
             return std::nullopt;
         }},
        {"it may not be read", [](auto& request) { return request.status(StatusCode::permission_denied); }},
        {"the server can't tell where it is", [&](auto&) {
             fs::rename(inner, path("moved"));
             fs::create_directory_symlink("../" + deep, inner);
             return std::nullopt;
         }}};
    for (const auto& [name, hinder] : hindrances) {
        SCOPED_TRACE(name);
        plant("tree/inner/kept");
        int openings = 0;
        ScriptedSftpServer server([&, &hinder = hinder](SftpRequest& request) -> std::optional<Bytes> {
            // The count rises only for openings of the inner folder, and the second is the one
            // before deletion.
            if (request.type == PacketType::opendir && request.subject() == inner && ++openings == 2)
                return hinder(request);
            // Should a removal be sent all the same, the inner path leads to target by the time it
            // is carried out, and target/kept would be lost.
            if (request.type == PacketType::remove) {
                fs::remove_all(inner);
                fs::create_directory_symlink(path("target"), inner);
            }
            return std::nullopt;
        });
        use(server.client());
        EXPECT_NE(remove("tree"), "null");
        // Shows that the hindrance took place, and that the folder was not opened a third time.
        EXPECT_EQ(openings, 2);
        EXPECT_TRUE(fs::exists(path("target/kept")));
        // Puts the file back if this round has lost it, so that the next one starts from the same
        // state.
        plant("target/kept");
        fs::remove_all(path("tree"));
        fs::remove_all(path("moved"));
    }
}

TEST_F(Deleting, TakesNoEmptyFolderElsewhere) {
    fs::create_directories(path("target/inner"));
    fs::create_directories(path("tree/middle/inner"));
    ScriptedSftpServer server([&](SftpRequest& request) {
        // After the swap the inner path is still a folder, now the one in target, so the second
        // condition is what keeps this from running again.
        if (request.type == PacketType::rmdir && fs::is_directory(path("tree/middle/inner")) &&
            !fs::is_symlink(path("tree/middle"))) {
            fs::rename(path("tree/middle"), path("moved"));
            fs::create_directory_symlink(path("target"), path("tree/middle"));
        }
        return std::nullopt;
    });
    use(server.client());
    EXPECT_NE(remove("tree"), "null");
    EXPECT_TRUE(tree().contains("target/inner"));
    // The removal took the inner folder from the one that had been opened, although that had
    // moved, and not from the one its path now leads to.
    EXPECT_FALSE(tree().contains("moved/inner"));
}

TEST_F(Deleting, AFailureHalfWayNamesItsCauseAndLeavesTheRest) {
    plant("tree/gone");
    plant("tree/locked/stays");
    // The empty name stands for the test's folder itself. Removing an entry takes write permission
    // for the folder it is in, so nobody needs it for both.
    for (const auto* open : {"", "tree"})
        fs::permissions(path(open), fs::perms::all);
    // Nobody can list this folder but not remove from it, so the failure comes after "gone" has
    // been deleted.
    fs::permissions(path("tree/locked"), fs::perms(0755));
    use(SftpServer(SftpServerProcess::as_nobody).client);
    EXPECT_EQ(remove("tree"), "Failed to delete: IO error: 1 item in it is gone, and the rest is left. "
                              "locked/stays: Failed to remove file: Permission denied");
    EXPECT_EQ(tree(), (Names{"tree", "tree/locked", "tree/locked/stays"}));

    // Now the folder can't even be listed, which fails before anything is removed.
    fs::permissions(path("tree/locked"), fs::perms(0700));
    EXPECT_EQ(remove("tree"), "Failed to delete: IO error: Nothing in it is gone. "
                              "locked: Failed to read directory: Permission denied");
    // Here "stays" can go, but its folder can't, since "tree" is no longer writable.
    fs::permissions(path("tree/locked"), fs::perms::all);
    fs::permissions(path("tree"), fs::perms(0755));
    EXPECT_EQ(remove("tree"), "Failed to delete: IO error: 1 item in it is gone, and the rest is left. "
                              "locked: Failed to remove directory: Permission denied");

    fs::remove_all(path("tree"));
    plant("tree/gone");
    fs::permissions(path("tree"), fs::perms::all);
    // Only the removal of "tree" itself is refused now, so the answer has its own wording and
    // names no item.
    fs::permissions(folder.path(), fs::perms(0755));
    EXPECT_EQ(remove("tree"),
              "Failed to delete: IO error: All that was in it is gone, and the empty folder is "
              "left. Failed to remove directory: Permission denied");
}

TEST_F(Deleting, AFolderThatNeverEndsIsGivenUp) {
    fs::create_directory(path("tree"));
    bool has_listed = false;
    int levels = 0;
    // All that is asked about is a folder, and each one lists 100 more, so the walk would grow a
    // hundredfold with each level.
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        const Attributes folder{.permissions = S_IFDIR};
        switch (request.type) {
        case PacketType::lstat: return request.answer(PacketType::attributes, folder);
        case PacketType::opendir:
            has_listed = false;
            return request.answer(PacketType::handle, std::string_view("handle"));
        case PacketType::readdir:
            // The second readdir after an opening ends the listing. The level is counted only for
            // the first, and after 15 listings the folders are empty, so the script stops growing
            // even if the command sets no limit.
            if (std::exchange(has_listed, true) || ++levels > 15)
                return request.status(StatusCode::end_of_file);
            // One listing holds 100 * 30,000 bytes, about 3 MB of names.
            return request.names(std::vector<DirEntry>(100, {std::string(30'000, 'x'), folder}));
        case PacketType::close: return request.status(StatusCode::ok);
        default: return std::nullopt;
        }
    });
    use(server.client());
    EXPECT_EQ(remove("tree"), "Failed to delete: Invalid input: The folder holds too many others.");
}

// Such as one that has filled the disk. The limit is on a listing's answers too.
TEST_F(Deleting, AFolderThatIsTooLargeToListGoesBitByBit) {
    fs::create_directory(path("tree"));
    for (int i = 0; i < 4'200; ++i)
        put("tree/" + std::to_string(i));
    fs::directory_iterator next;
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        // Each opening starts the listing anew, so a later pass sees only what is still there. The
        // request goes on, and the handle is the server's own.
        if (request.type == PacketType::opendir)
            next = fs::directory_iterator(path("tree"));
        if (request.type != PacketType::readdir)
            return std::nullopt;
        if (next == fs::directory_iterator())
            return request.status(StatusCode::end_of_file);
        // With one name in each answer, a full listing would take 4,200 answers. The name is taken
        // before the iterator moves on, as that changes the entry it points to.
        const auto name = next->path().filename();
        ++next;
        return request.names({{name, {.permissions = S_IFREG}}});
    });
    use(server.client());
    // Success needs several rounds of listing a part and deleting it.
    EXPECT_EQ(remove("tree"), "null");
    EXPECT_EQ(tree(), Names());
}

TEST_F(Deleting, SixtyFourGoAtOnceAndNoneAfterAFailure) {
    for (int i = 0; i < 200; ++i)
        plant("tree/" + std::to_string(i));
    // No removal is answered until the test does so itself, so they pile up to the limit.
    ScriptedSftpServer server([](SftpRequest& request) {
        return request.type == PacketType::remove ? std::optional(ScriptedSftpServer::silence) : std::nullopt;
    });
    const auto client = server.client();
    use(client);
    auto deleting = std::async(std::launch::async, [&] { return remove("tree"); });
    // Waits until 64 removals are out, all of them still without an answer.
    server.await(PacketType::remove, 64);
    const auto first = server.await(PacketType::remove);
    server.send(first.status(StatusCode::failure, "No"));
    // The other 63 had been sent before the failure, so they are still carried out and counted;
    // the first is number 1.
    for (std::size_t i = 2; i <= 64; ++i)
        server.pass_on(server.await(PacketType::remove, i));
    const auto name = fs::path(first.subject()).filename().string();
    EXPECT_EQ(deleting.get(), "Failed to delete: IO error: 63 items in it are gone, and the rest is left. " +
                                  name + ": Failed to remove file: No");
    // Gives the client time to send more, so that a 65th removal would show in the count. The
    // remaining 136 files must not be asked for.
    support::settle(*client);
    EXPECT_EQ(server.requests(PacketType::remove).size(), 64u);
}

} // namespace
} // namespace velith::sftp
