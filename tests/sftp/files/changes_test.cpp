#include "file_commands.h"
#include "utils/file_lists.h"

namespace velith::sftp {
namespace {

using Changes = FileCommands;

TEST_F(Changes, NothingThatExistsIsReplaced) {
    const auto to = [&](const char* name) { return R"("to":)" + json::to_text(path(name)); };
    put("old", "kept");
    EXPECT_EQ(call("sftp_create_file", path("new")), "null");
    EXPECT_EQ(call("sftp_mkdir", path("folder")), "null");
    EXPECT_EQ(call("sftp_rename", path("new"), to("folder/moved")), "null");

    EXPECT_EQ(call("sftp_create_file", path("old")),
              "Failed to create file: IO error: Failed to create file: Failure");
    EXPECT_EQ(call("sftp_mkdir", path("folder")),
              "Failed to create directory: IO error: Failed to create directory: Failure");
    EXPECT_EQ(call("sftp_mkdir", path("a/b")),
              "Failed to create directory: IO error: Failed to create directory: No such file");
    EXPECT_EQ(call("sftp_rename", path("folder/moved"), to("old")),
              "Failed to rename: IO error: Failed to rename: Failure");
    EXPECT_EQ(tree(), (Names{"old", "folder", "folder/moved"}));
    EXPECT_EQ(content_of("old"), "kept");
    support::settle(*server_.client);
    EXPECT_EQ(server_.process.open_below(folder.path()), 0u);
}

TEST_F(Changes, PermissionsKeepTheirSpecialBitsUnlessTheyAreNamed) {
    ::chmod(put("file ").c_str(), 04644);
    EXPECT_EQ(call("sftp_chmod", path("file "), fmt::format(R"("mode":{},"listedUid":null)", 02751)), "null");
    EXPECT_EQ(status_of("file ").st_mode, S_IFREG | 04751u);
    EXPECT_EQ(call("sftp_chmod", path("file "), fmt::format(R"("mode":{},"kept":{})", 02700, 0007)), "null");
    EXPECT_EQ(status_of("file ").st_mode, S_IFREG | 02701u);

    EXPECT_EQ(call("sftp_chmod", path("file"), R"("mode":0)"),
              "Failed to change permissions: IO error: Failed to stat file: No such file");
    fs::permissions(folder.path(), fs::perms::all);
    use(SftpServer(SftpServerProcess::as_nobody).client);
    EXPECT_EQ(call("sftp_chmod", path("file "), R"("mode":0,"listedUid":0)"),
              "Failed to change permissions: IO error: Failed to set permissions: Permission denied");
}

TEST_F(Changes, APrivateFolderThatHasTakenAFilesPlaceStaysClosed) {
    ASSERT_EQ(::mkdir(path("was-a-file").c_str(), 0700), 0);
    fs::create_directory_symlink("was-a-file", path("link"));
    const auto open_up = [&](const std::string& name) {
        return call("sftp_chmod", path(name), fmt::format(R"("mode":{},"listedAsFile":true)", 0755));
    };
    EXPECT_TRUE(open_up("was-a-file").contains(became_folder));
    EXPECT_EQ(status_of("was-a-file").st_mode, S_IFDIR | 0700u);
    EXPECT_EQ(open_up("link"), "null"); // a link to a folder is listed as a file
}

TEST_F(Changes, ASpecialBitThatTheSystemTakesAwayIsMissed) {
    fs::create_directory(path("shared"));
    ::chown(path("shared").c_str(), 65534, 0); // nobody's, but of a group that nobody isn't in
    ::chmod(path("shared").c_str(), 02755);
    fs::permissions(folder.path(), fs::perms::all);
    use(SftpServer(SftpServerProcess::as_nobody).client);
    EXPECT_EQ(
        call("sftp_chmod", path("shared"), R"("mode":509)"),
        "Failed to change permissions: IO error: The permissions were changed, but the server has removed a "
        "special bit: set-group-ID needs a user who is in the file's group");
}

// Whoever may write to the folder above can do that at any moment after somebody has seen the listing.
TEST_F(Changes, HitNothingElsewhereWhenALinkHasTakenAFoldersPlace) {
    fs::create_directories(path("home/folder"));
    put("home/folder/inside");
    put("home/file", "kept");
    fs::create_directory_symlink("home", path("shared"));
    // The link is gone whenever velith looks at the folder, and there again for each request inside.
    ScriptedSftpServer server([&](SftpRequest& request) {
        if (request.subject() == path("shared"))
            fs::remove(path("shared"));
        else if (request.subject().starts_with(path("shared/")) && !fs::exists(path("shared")))
            fs::create_directory_symlink("home", path("shared"));
        return std::nullopt;
    });
    const auto hidden = server.client();
    const auto before = tree();
    const auto further =
        fmt::format(R"("to":{},"content":"theirs","mode":511)", json::to_text(path("shared/moved")));
    for (const auto& [command, name] : {std::pair{"sftp_delete", "folder"},
                                        {"sftp_delete", "file"},
                                        {"sftp_write_file", "file"},
                                        {"sftp_rename", "file"},
                                        {"sftp_chmod", "file"},
                                        {"sftp_create_file", "new"},
                                        {"sftp_mkdir", "new"}}) {
        use(server_.client);
        const auto answer = call(command, path("shared/") + name, further);
        EXPECT_TRUE(answer.ends_with(folder_moved)) << command << ": " << answer;
        use(hidden);
        EXPECT_TRUE(call(command, path("shared/") + name, further).ends_with("No such file")) << command;
        if (!fs::exists(path("shared")))
            fs::create_directory_symlink("home", path("shared"));
    }
    EXPECT_EQ(tree(), before);
    EXPECT_EQ(content_of("home/file"), "kept");
    EXPECT_EQ(status_of("home/file").st_mode, S_IFREG | 0644u);
}

TEST_F(Changes, ReachAFolderThatMayBeChangedButNotRead) {
    fs::create_directory(path("box"));
    put("box/old", "old");
    fs::permissions(path("box"), fs::perms(0733));
    fs::permissions(folder.path(), fs::perms::all);
    fs::create_directory_symlink("box", path("link"));
    use(SftpServer(SftpServerProcess::as_nobody).client);
    EXPECT_EQ(call("sftp_create_file", path("box/new")), "null");
    EXPECT_EQ(call("sftp_rename", path("box/new"), R"("to":)" + json::to_text(path("box/moved"))), "null");
    EXPECT_EQ(call("sftp_delete", path("box/old")), "null");
    EXPECT_TRUE(call("sftp_delete", path("link/moved")).ends_with(folder_moved));
    EXPECT_EQ(tree(), (Names{"box", "box/moved", "link"}));
}

// Some servers only tidy a path when they are asked where it leads.
TEST_F(Changes, ReachALinkedFolderThatWasListedWhateverTheServerKnowsOfLinks) {
    fs::create_directories(path("real/folder/inner"));
    fs::create_directory(path("links"));
    fs::create_directory_symlink("../links/on", path("links/site"));
    fs::create_directory_symlink(path("real/folder"), path("links/on"));
    ::lchown(path("links/on").c_str(), 1001, 1001);
    ScriptedSftpServer tidying([](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type != PacketType::realpath)
            return std::nullopt;
        return request.names({{fs::path(request.subject()).lexically_normal()}});
    });
    for (const auto& client : {server_.client, tidying.client()}) {
        use(client);
        for (const auto& [listed, real] : {std::pair{"links/site", "real/folder"},
                                           {"links/site/inner", "real/folder/inner"},
                                           {"real", "real"}}) {
            put(std::string(real) + "/file");
            const auto listing = json::read<SftpDirListing>(call("sftp_list_dir", path(listed))).value();
            EXPECT_EQ(listing.path, path(real));
            EXPECT_EQ(call("sftp_delete", listing.path + "/file"), "null");
            EXPECT_FALSE(fs::exists(path(real) + "/file"));
        }
    }
}

TEST_F(Changes, PermissionsAreNotChangedThroughSomebodyElsesLink) {
    put("file");
    for (const uid_t owner : {0, 1001}) {
        fs::create_symlink("file", path("link"));
        ::lchown(path("link").c_str(), owner, owner);
        ::chmod(path("file").c_str(), 0600);
        call("sftp_chmod", path("link"), R"("mode":511)");
        EXPECT_EQ(status_of("file").st_mode, S_IFREG | (owner == 0 ? 0777u : 0600u));
        fs::remove(path("link"));
    }
}

TEST_F(Changes, PermissionsDoNotReachWhatALinkThatIsSlippedInLeadsTo) {
    put("file");
    put("own");
    ::chmod(path("own").c_str(), 0600);
    ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
        const auto is_change =
            request.type == PacketType::setstat || request.subject().starts_with("lsetstat");
        if (is_change && fs::remove(path("file")))
            fs::create_symlink("own", path("file"));
        return std::nullopt;
    });
    use(server.client());
    EXPECT_NE(call("sftp_chmod", path("file"), R"("mode":511)"), "null");
    EXPECT_EQ(status_of("own").st_mode, S_IFREG | 0600u);
}

// As where people are shut into a folder without /proc, and with an old C library.
TEST_F(Changes, PermissionsChangeAlsoWhereAServerAlwaysFollowsLinks) {
    for (const bool has_proc : {false, true}) {
        put("file");
        ScriptedSftpServer server([&](SftpRequest& request) -> std::optional<Bytes> {
            if (request.type == PacketType::readlink && !has_proc)
                return request.status(StatusCode::no_such_file);
            if (!request.subject().starts_with("lsetstat"))
                return std::nullopt;
            auto fields = request.fields();
            (void)fields.text();
            return request.status(fields.text().empty() && !has_proc ? StatusCode::no_such_file
                                                                     : StatusCode::failure);
        });
        use(server.client());
        EXPECT_EQ(call("sftp_chmod", path("file"), R"("mode":448)"), "null");
        EXPECT_EQ(status_of("file").st_mode, S_IFREG | 0700u);
        fs::remove(path("file"));
    }
}

TEST_F(Changes, EveryCommandNeedsItsSession) {
    session_id_ = "gone";
    for (const auto& [command, phrase] : {std::pair{"sftp_list_dir", "list directory"},
                                          {"sftp_read_file", "read file"},
                                          {"sftp_write_file", "write file"},
                                          {"sftp_create_file", "create file"},
                                          {"sftp_mkdir", "create directory"},
                                          {"sftp_rename", "rename"},
                                          {"sftp_check_exists", "check existence"},
                                          {"sftp_delete", "delete"},
                                          {"sftp_chmod", "change permissions"}})
        EXPECT_EQ(call(command, path("x"), R"("to":"y","content":"","mode":0)"),
                  fmt::format("Failed to {}: Not found: SFTP session gone", phrase));
}

} // namespace
} // namespace velith::sftp
