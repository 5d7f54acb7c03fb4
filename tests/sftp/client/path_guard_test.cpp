/*
 * These tests try to lead a guarded client, which talks to a server run as root, out of one
 * account's folder and into root's "secret" by way of symbolic links. The fixture lays out the
 * tree and its owners. A test then either places links beforehand or has a scripted server swap a
 * folder for a link in the middle of a call. Afterwards it compares the names and content in
 * "secret", or what the client answered. Giving files away takes root, so the tests must run as
 * root too.
 */
#include "support/served_folder.h"

#include <set>
#include <unistd.h>

namespace velith::sftp {
namespace {

namespace fs = std::filesystem;

// The client is guarded on behalf of person, while other owns the served "site" and plays the one
// who lays misleading links.
constexpr uid_t person = 1000, other = 1001;

// A server that runs as root, and the folder "site" of another account. Root's own are "secret" and its file.
class PathsAsRoot : public ServedFolder {
  protected:
    // "secret" and what is in it are left out of the second list, so they stay with the account
    // that runs the tests. Both files hold the name of their folder, by which a later read tells
    // which one it reached.
    PathsAsRoot() {
        for (const auto* name : {"site", "site/sub", "secret", "secret/sub"})
            fs::create_directory(path(name));
        put("site/file", "site");
        put("secret/file", "secret");
        for (const auto* name : {"", "site", "site/sub", "site/file"})
            EXPECT_EQ(::lchown(path(name).c_str(), other, other), 0);
    }

    std::shared_ptr<SftpClient> guard(std::shared_ptr<SftpClient> client) {
        client->guard_paths(person);
        return client;
    }

    // The target is stored as given and resolves from the folder the link stands in, so "secret"
    // means the one beside it. lchown changes the link itself; chown would follow it and give away
    // root's folder instead.
    void link(const std::string& name, const std::string& target, uid_t owner) {
        fs::create_symlink(target, path(name));
        EXPECT_EQ(::lchown(path(name).c_str(), owner, owner), 0);
    }

    std::set<std::string> names_in(const std::string& name) {
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(path(name)))
            names.insert(entry.path().filename());
        return names;
    }
};

// Being diverted is the one error that counts. A missing file or a denied permission gives false,
// so a call that fails for another reason can't pass as a refusal.
template <class T>
bool was_refused(const Answer<T>& answer) {
    return !answer && answer.error().kind == SftpError::Kind::diverted;
}

// An open that fails gives its error text in place of content, so comparing with the expected
// content fails and shows why.
std::string read_file_at(SftpClient& client, const std::string& path) {
    auto file = client.open(path, OpenMode::read);
    return file ? read_to_end(*file).value() : file.error().text;
}

TEST_F(PathsAsRoot, LeadNowhereElseWhenAFolderIsSwappedForALink) {
    const auto at = [&](const std::string& name) { return path("site/" + name); };
    // Whether the write succeeds is left open: it may be refused or land in the folder that was
    // moved away. What counts is "secret", and the flush makes sure that a stray write would have
    // arrived before that is looked at.
    const auto write = [&](SftpClient& client, const std::string& name, OpenMode mode) {
        if (auto file = client.open(at(name), mode))
            (void)(file->write_all(as_bytes("written")) && file->flush());
    };
    // The request before which it is swapped: the last that could be led astray.
    const std::tuple<const char*, PacketType, std::function<void(SftpClient&)>> calls[] = {
        {"make a file", PacketType::open, [&](auto& client) { write(client, "new", OpenMode::create_new); }},
        {"overwrite", PacketType::open,
         [&](auto& client) { write(client, "file", OpenMode::create_or_truncate); }},
        {"write on", PacketType::open, [&](auto& client) { write(client, "file", OpenMode::write); }},
        {"write where none is", PacketType::open,
         [&](auto& client) { write(client, "new", OpenMode::create_or_truncate); }},
        {"make a folder", PacketType::mkdir, [&](auto& client) { (void)client.make_dir(at("new")); }},
        {"make folders", PacketType::mkdir,
         [&](auto& client) { (void)client.begin_make_dir(at("new"))({}); }},
        {"rename", PacketType::rename, [&](auto& client) { (void)client.rename(at("file"), at("new")); }},
        {"replace", PacketType::extended, [&](auto& client) { (void)client.replace(at("file"), at("new")); }},
        {"remove", PacketType::remove, [&](auto& client) { (void)client.remove(at("file")); }},
        {"remove a folder", PacketType::rmdir, [&](auto& client) { (void)client.remove_dir(at("sub")); }},
        {"read", PacketType::open,
         [&](auto& client) { EXPECT_NE(read_file_at(client, at("file")), "secret"); }},
        {"read later", PacketType::open,
         [&](auto& client) { EXPECT_TRUE(was_refused(client.begin_open(at("file"), OpenMode::read)({}))); }},
        {"list", PacketType::opendir,
         [&](auto& client) { EXPECT_TRUE(was_refused(client.read_dir(path("site")))); }},
        {"status", PacketType::opendir,
         [&](auto& client) { EXPECT_TRUE(was_refused(client.stat(at("file")))); }},
    };
    for (const auto& [name, type, call] : calls) {
        SCOPED_TRACE(name);
        std::atomic<bool> is_swapped = false, is_armed = false;
        support::ScriptedSftpServer server(
            [&, type = type](support::SftpRequest& request) -> std::optional<Bytes> {
                // The exchange stands last so that it is reached by nothing but an armed request
                // of the right type. Placed first, a request sent while the client connects would
                // use up the swap. It also keeps a second request of that type from swapping
                // again.
                if (is_armed && request.type == type && !is_swapped.exchange(true)) {
                    // The folder is renamed, not deleted, so a handle the server already has on it
                    // still leads to the real one, while its old path now leads to "secret".
                    fs::rename(path("site"), path("moved"));
                    link("site", "secret", other);
                }
                return std::nullopt;
            });
        const auto client = guard(server.client());
        is_armed = true;
        call(*client);
        // Without this, a case whose request never came would pass without having tried anything.
        EXPECT_TRUE(is_swapped);
        // An extra name would betray something made or moved in here, a missing one something
        // removed, and changed content an overwrite.
        EXPECT_EQ(names_in("secret"), (std::set<std::string>{"file", "sub"}));
        EXPECT_EQ(content_of("secret/file"), "secret");

        // This restores the tree for the next case. The link must go first, since a folder can't
        // be renamed onto it; removing it leaves its target alone. The last three lines undo
        // whatever the call did and do no harm where it did nothing.
        fs::remove(path("site"));
        fs::rename(path("moved"), path("site"));
        fs::remove_all(at("new"));
        put("site/file", "site");
        fs::create_directory(at("sub"));
    }
}

TEST_F(PathsAsRoot, LeadNowhereElseByAFolderThatIsTooDeepToName) {
    const auto deep = make_folder_too_deep_to_name(other);
    // The swaps clear "site" with a plain remove, which takes an empty folder or a link but throws
    // on a folder with files in it.
    fs::remove_all(path("site"));
    const std::pair<PacketType, std::function<void()>> swaps[] = {
        {PacketType::opendir, [&] { link("site", deep, other); }},
        {PacketType::lstat, [&] { fs::create_directory(path("site")); }},
        {PacketType::opendir, [&] { link("site", "secret", other); }}};
    std::size_t done = 0;
    support::ScriptedSftpServer server([&](support::SftpRequest& request) -> std::optional<Bytes> {
        // The swaps happen strictly in turn: an lstat that comes before the first opendir changes
        // nothing. "site" thus becomes a link to the deep folder, then a real folder, then a link
        // to "secret".
        if (done < std::size(swaps) && request.type == swaps[done].first) {
            fs::remove(path("site"));
            swaps[done++].second();
        }
        return std::nullopt;
    });
    const auto client = guard(server.client());
    EXPECT_FALSE(client->make_dir(path("site/new")));
    EXPECT_EQ(names_in("secret"), (std::set<std::string>{"file", "sub"}));
}

TEST_F(PathsAsRoot, GoThroughLinksThatGiveNobodyMore) {
    // Of a host without /proc, the server can't tell what it has open.
    constexpr auto without_proc = "exec unshare --mount sh -c 'mount -t tmpfs none /proc; exec \"$@\"' sh";

    // A link counts if root or person owns it, wherever it leads. One of other's counts when it
    // leads to what other owns anyway, as "site" does, but not when it leads to "secret".
    const struct {
        uid_t owner;
        const char* target;
        bool counts;
    } links[] = {
        {0, "secret", true}, {person, "secret", true}, {other, "site", true}, {other, "secret", false}};

    for (const auto* launcher : {support::SftpServerProcess::plain, without_proc}) {
        const support::SftpServer server(launcher);
        const auto client = guard(server.client);
        EXPECT_EQ(read_file_at(*client, path("site/file")), "site");
        for (const auto& [owner, target, counts] : links) {
            SCOPED_TRACE(fmt::format("{} {} {}", launcher, owner, target));
            link("folder", target, owner);
            link("file", std::string(target) + "/file", owner);
            EXPECT_EQ(client->read_dir(path("folder")).has_value(), counts);
            EXPECT_EQ(client->stat(path("file")).has_value(), counts);
            EXPECT_EQ(client->make_dir(path("folder/new")).has_value(), counts);
            // The remove tells whether the folder was really made behind the link, and clears it
            // away for the next round.
            EXPECT_EQ(fs::remove(path(std::string(target) + "/new")), counts);
            // Here the link is the last part of the path, in the next line it is a folder on the
            // way. A refused read gives an error text, which doesn't equal the target's name.
            EXPECT_EQ(read_file_at(*client, path("file")) == target, counts);
            EXPECT_EQ(read_file_at(*client, path("folder/file")) == target, counts);
            fs::remove(path("folder"));
            fs::remove(path("file"));
        }
    }
}

TEST_F(PathsAsRoot, AreFoundHoweverManyFilesAreOpen) {
    const support::SftpServer server;
    const auto client = guard(server.client);
    std::vector<RemoteFile> files;
    for (int i = 0; i < 100; ++i)
        files.push_back(client->open(path("site/" + std::to_string(i)), OpenMode::create_or_append).value());
    EXPECT_EQ(read_file_at(*client, path("site/file")), "site");
    // Dropping the files closes them, and settling lets that finish before the server's open files
    // are counted.
    files.clear();
    support::settle(*client);
    EXPECT_EQ(server.process.open_below(folder.path()), 0u);
}

} // namespace
} // namespace velith::sftp
