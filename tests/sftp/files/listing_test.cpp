#include "file_commands.h"
#include "sftp/files/listing.h"

namespace velith::sftp {
namespace {

struct Listing : FileCommands {
    std::vector<std::string> names_in(const std::string& listed) {
        const auto listing = json::read<SftpDirListing>(call("sftp_list_dir", listed)).value();
        std::vector<std::string> names;
        for (const auto& entry : listing.entries)
            names.push_back(entry.name);
        return names;
    }
};

// Every folder has these entries, and no path can be resolved.
ScriptedSftpServer::Script listing_of(std::vector<DirEntry> entries) {
    return [entries, listed = false](SftpRequest& request) mutable -> std::optional<Bytes> {
        if (request.type == PacketType::realpath)
            return request.status(StatusCode::failure);
        if (request.type == PacketType::opendir)
            listed = false;
        if (request.type == PacketType::readdir)
            return std::exchange(listed, true) ? request.status(StatusCode::end_of_file)
                                               : request.names(entries);
        return std::nullopt;
    };
}

TEST_F(Listing, FoldersComeFirstAndCaseDoesNotCount) {
    for (const auto* name : {"gamma", "Beta", ".x", "alpha", "Äb", "äa", "caf\xe9\x80"})
        put(name);
    fs::create_directory(path("zeta"));
    fs::create_directory_symlink("zeta", path("link"));
    EXPECT_EQ(names_in(folder.path()), (std::vector<std::string>{"zeta", ".x", "alpha", "Beta", "caf\uFFFD",
                                                                 "gamma", "link", "äa", "Äb"}));
}

TEST_F(Listing, TellsOfEachEntryUnderTheResolvedPath) {
    fs::create_directory(path("zeta"));
    ASSERT_TRUE(server_.client->set_stat(put(".x", "123"), {.owner = {{7, 8}}, .times = {{1, 2}}}));
    ASSERT_TRUE(server_.client->set_stat(path(".x"), {.permissions = 04644}));
    ASSERT_TRUE(
        server_.client->set_stat(path("zeta"), {.owner = {{0, 0}}, .permissions = 0751, .times = {{3, 4}}}));
    EXPECT_EQ(call("sftp_list_dir", path("zeta/..")),
              fmt::format(R"({{"path":"{0}","entries":[)"
                          R"({{"name":"zeta","path":"{0}/zeta","isDir":true,"modified":4,)"
                          R"("permissions":"rwxr-x--x","isHidden":false,"uid":0}},)"
                          R"({{"name":".x","path":"{0}/.x","isDir":false,"size":3,"modified":2,)"
                          R"("permissions":"rwSr--r--","isHidden":true,"uid":7}}]}})",
                          folder.path().string()));
    EXPECT_EQ(call("sftp_list_dir", path("missing")),
              "Failed to list directory: IO error: Failed to read directory: No such file");
}

TEST_F(Listing, NamesLinksAsWhatTheyAre) {
    fs::create_directory_symlink("/", path("link"));
    put("file");
    const auto listing = json::read<SftpDirListing>(call("sftp_list_dir", folder.path())).value();
    EXPECT_EQ(listing.entries.at(0).isLink, std::nullopt);
    EXPECT_EQ(listing.entries.at(1).isLink, true);
}

TEST_F(Listing, TakesWhatASparingServerSends) {
    ScriptedSftpServer bare(listing_of({{"."}, {"<b>"}, {".."}}));
    use(bare.client());
    EXPECT_EQ(
        call("sftp_list_dir", "/"),
        R"({"path":"/","entries":[{"name":"<b>","path":"/<b>","isDir":false,"size":0,"isHidden":false}]})");

    ScriptedSftpServer equals(listing_of({{"readme"}, {"abcd"}, {"README"}, {"abc"}, {"Readme"}}));
    use(equals.client());
    EXPECT_EQ(names_in("/"), (std::vector<std::string>{"abc", "abcd", "readme", "README", "Readme"}));
}

TEST_F(Listing, OneThatNeverEndsIsRefusedAndTheSessionGoesOn) {
    std::atomic<bool> is_endless = true;
    ScriptedSftpServer hostile([&](SftpRequest& request) -> std::optional<Bytes> {
        if (request.type == PacketType::readdir && is_endless)
            return request.names(std::vector<DirEntry>(1000, {"again"}));
        return std::nullopt;
    });
    use(hostile.client());
    const auto listed = folder.path().string();
    EXPECT_EQ(call("sftp_list_dir", listed + "/."), "Failed to list directory: Invalid input: The folder " +
                                                        listed +
                                                        " is too large to list: more than 100000 entries.");
    is_endless = false;
    put("file");
    EXPECT_EQ(names_in(listed), std::vector<std::string>{"file"});
}

TEST_F(Listing, ALongPathIsNotRepeatedForManyEntries) {
    bool has_listed = false;
    ScriptedSftpServer hostile([&](SftpRequest& request) -> std::optional<Bytes> {
        switch (request.type) {
        case PacketType::realpath: return request.names({{std::string(30'000, '/')}});
        case PacketType::opendir: return request.answer(PacketType::handle, std::string_view("handle"));
        case PacketType::readdir:
            if (std::exchange(has_listed, true))
                return request.status(StatusCode::end_of_file);
            return request.names(std::vector<DirEntry>(5000, {"a"}));
        default: return std::nullopt;
        }
    });
    use(hostile.client());
    EXPECT_EQ(call("sftp_list_dir", "."),
              "Failed to list directory: Invalid input: A folder with 5000 entries "
              "can't have a path of 30000 bytes.");
}

TEST_F(Listing, OneThatTakesTooLongIsGivenUp) {
    ScriptedSftpServer silent([](SftpRequest& request) {
        return request.type == PacketType::readdir ? std::optional(ScriptedSftpServer::silence)
                                                   : std::nullopt;
    });
    const auto listing = read_remote_dir(*silent.client(), "/", std::chrono::seconds(1), "test");
    EXPECT_EQ(failure_of(listing), "IO error: Listing the folder / took longer than 1 seconds.");
    EXPECT_EQ(listing.error().as<IoError>()->code, ETIMEDOUT);
}

TEST_F(Listing, ExistenceFollowsLinks) {
    fs::create_directory(path("folder"));
    fs::create_directory_symlink("folder", path(".link"));
    fs::create_symlink("missing", path("broken"));
    const auto link = json::read<SftpFileEntry>(call("sftp_check_exists", path(".link"))).value();
    EXPECT_EQ(std::tie(link.name, link.path, link.isDir, link.isHidden),
              std::tuple(".link", path(".link"), true, true));
    const auto nameless = json::read<SftpFileEntry>(call("sftp_check_exists", path(".link/"))).value();
    EXPECT_EQ(std::tie(nameless.name, nameless.isHidden), std::tuple("", false));
    EXPECT_EQ(call("sftp_check_exists", path("broken")), "null");
}

TEST_F(Listing, AFileThatCannotBeLookedAtIsNotTakenForMissing) {
    ScriptedSftpServer closed([](SftpRequest& request) {
        return request.type == PacketType::stat ? std::optional(request.status(StatusCode::permission_denied))
                                                : std::nullopt;
    });
    use(closed.client());
    EXPECT_EQ(call("sftp_check_exists", path("x")), "Failed to check existence: IO error: Permission denied");
    closed.hang_up();
    EXPECT_EQ(call("sftp_check_exists", path("x")),
              "Failed to check existence: IO error: The connection to the server was lost");
}

} // namespace
} // namespace velith::sftp
