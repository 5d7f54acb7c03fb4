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
    // it belongs to the user "nobody", but to a group that this user isn't in
    ASSERT_EQ(::chown(path("shared").c_str(), 65534, 0), 0);
    ::chmod(path("shared").c_str(), 02755);
    fs::permissions(folder.path(), fs::perms::all);
    use(SftpServer(SftpServerProcess::as_nobody).client);
    EXPECT_EQ(
        call("sftp_chmod", path("shared"), R"("mode":509)"),
        "Failed to change permissions: IO error: The permissions were changed, but the server has removed a "
        "special bit: set-group-ID needs a user who is in the file's group");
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
    EXPECT_EQ(call("sftp_delete", path("link/moved")), "null");
    EXPECT_EQ(tree(), (Names{"box", "link"}));
}

// Some servers only tidy a path when they are asked where it leads.
TEST_F(Changes, ReachALinkedFolderThatWasListedWhateverTheServerKnowsOfLinks) {
    fs::create_directories(path("real/folder/inner"));
    fs::create_directory(path("links"));
    fs::create_directory_symlink("../links/on", path("links/site"));
    fs::create_directory_symlink(path("real/folder"), path("links/on"));
    ASSERT_EQ(::lchown(path("links/on").c_str(), 1001, 1001), 0);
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
            EXPECT_EQ(listing.path, path(client == server_.client ? real : listed));
            EXPECT_EQ(call("sftp_delete", listing.path + "/file"), "null");
            EXPECT_FALSE(fs::exists(path(real) + "/file"));
        }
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
