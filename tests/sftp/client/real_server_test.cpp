/*
 * These tests run the client against a real server process and check both ends: what the client
 * answers, and what then stands in the served folder. They cover single calls, watches on paths,
 * long listings, transfers of many sizes, a full disk and a server killed in mid-work. Several of
 * them let the client settle and then count what the server still has open below the folder, so a
 * handle left behind fails them.
 */
#include "support/served_folder.h"

#include <future>
#include <set>

namespace velith::sftp {
namespace {

namespace fs = std::filesystem;

// The server must be declared before the reference, which is bound to the client it holds. The
// served folder belongs to the base, so it outlives both.
struct RealServer : ServedFolder {
    support::SftpServer server;
    SftpClient& client = *server.client;
};

// The steps build on one another, from the file put first to a folder that must be empty at the
// end.
TEST_F(RealServer, TellsAndChangesWhatStandsAtAPath) {
    // The byte e9 alone is not valid UTF-8, so the name survives only if paths travel as plain
    // bytes.
    const auto file = put("caf\xe9", "12345");
    fs::create_symlink(file, path("link"));
    EXPECT_EQ(client.real_path(path("./link")), file);
    EXPECT_TRUE(client.lstat(path("link"))->is_link());
    EXPECT_TRUE(client.begin_lstat(path("link"))({})->is_link());

    // The attributes are set on the file but read back through the link, which shows that stat
    // follows it where lstat above did not. Setting the owner takes root.
    ASSERT_TRUE(client.set_stat(file, {.owner = {{12, 34}}, .permissions = 0604, .times = {{1000, 2000}}}));
    const auto attributes = client.stat(path("link")).value();
    EXPECT_EQ(attributes.size, 5u);
    EXPECT_EQ(attributes.owner, (Attributes::Owner{12, 34}));
    EXPECT_EQ(attributes.permissions, S_IFREG | 0604u);
    EXPECT_EQ(attributes.times->modified, 2000u);

    ASSERT_TRUE(client.make_dir(path("folder")));
    ASSERT_TRUE(client.rename(file, path("folder/moved")));
    EXPECT_EQ(content_of("folder/moved"), "12345");
    // The folder still holds the moved file, so it can't be removed yet.
    EXPECT_EQ(failure_of(client.remove_dir(path("folder"))), "Failure");
    EXPECT_TRUE(client.remove(path("folder/moved")));
    EXPECT_TRUE(client.remove_dir(path("folder")));
    EXPECT_TRUE(client.begin_remove(path("link"))({}));
    EXPECT_TRUE(fs::is_empty(folder.path()));

    const auto missing = client.stat(file).error();
    EXPECT_TRUE(missing.is(StatusCode::no_such_file));
    EXPECT_EQ(missing.text, "No such file");
}

TEST_F(RealServer, AWatchHearsOfEachChangeAtItsPathOrAbove) {
    fs::create_directory(path("d"));
    put("d/a");
    put("d/b");
    const auto a = path("d/a");
    // These leave the watched path alone. The last makes "d/ab", which begins with the same
    // letters as "d/a" but is neither that path nor a folder above it.
    const std::pair<const char*, std::function<void()>> other_calls[] = {
        {"stat", [&] { (void)client.stat(a); }},
        {"list", [&] { (void)client.read_dir(path("d")); }},
        {"read", [&] { (void)client.open(a, OpenMode::read); }},
        {"a neighbour", [&] { (void)client.remove(path("d/b")); }},
        {"a name that begins alike", [&] { (void)client.make_dir(path("d/ab")); }},
    };
    // The order matters, as the calls use what earlier ones left: the file goes to "d/c" and comes
    // back, and the last rename makes "d" into "e". Their results are ignored, because a watch
    // must hear even of a call that fails, such as the second remove of the same file. The doubled
    // slash in "d//a" must still match.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"attributes", [&] { (void)client.set_stat(a, {.permissions = 0600}); }},
        {"rename", [&] { (void)client.rename(a, path("d/c")); }},
        {"rename to it", [&] { (void)client.rename(path("d/c"), a); }},
        {"replace", [&] { (void)client.replace(path("d/ab"), path("d//a")); }},
        {"remove", [&] { (void)client.remove(a); }},
        {"remove later", [&] { (void)client.begin_remove(a)({}); }},
        {"make a folder", [&] { (void)client.make_dir(a); }},
        {"remove a folder", [&] { (void)client.remove_dir(a); }},
        {"write", [&] { (void)client.open(a, OpenMode::create_or_append); }},
        {"the folder above", [&] { (void)client.rename(path("d"), path("e")); }},
        {"a script", [] { PathChange::anywhere(); }},
    };
    for (const auto& [name, call] : other_calls) {
        const PathWatch watch(a);
        call();
        EXPECT_FALSE(watch.has_changed()) << name;
    }
    // A fresh watch for each call keeps one change from answering for the next.
    for (const auto& [name, call] : changes) {
        const PathWatch watch(a);
        call();
        EXPECT_TRUE(watch.has_changed()) << name;
    }

    // The watch starts after the file was opened, so it can't be the opening that it hears of, but
    // the end of the writing. The optional is there to end it at a chosen point.
    auto file = std::make_optional(client.open(path("e/written"), OpenMode::create_new));
    const PathWatch while_it_is_written(path("e/written"));
    file.reset();
    EXPECT_TRUE(while_it_is_written.has_changed());
}

TEST_F(RealServer, ListsAFolderThatTakesManyAnswers) {
    // A multiset keeps duplicates, so an entry listed twice fails the comparison just as a missing
    // one does.
    std::multiset<std::string> names;
    for (int i = 0; i < 2500; ++i)
        put(*names.insert(std::to_string(i)));
    const auto entries = client.read_dir(folder.path()).value();
    std::multiset<std::string> listed;
    for (const auto& entry : entries)
        listed.insert(entry.name);
    EXPECT_EQ(listed, names);
    support::settle(client);
    EXPECT_EQ(server.process.open_below(folder.path()), 0u);
}

TEST_F(RealServer, CarriesFilesOfEverySizeBothWays) {
    for (const std::size_t size : {0, 1, 32'768, 65'536, 65'537, 261'120, 20'000'003}) {
        const auto content = noise(size);
        auto written = client.open(path("file"), OpenMode::create_or_truncate).value();
        // Two writes of unequal length join at a third of the content. For a size of 1 the first
        // is empty, as 1 / 3 is 0, and the second carries the byte.
        ASSERT_TRUE(written.write_all(as_bytes(content).first(size / 3)));
        ASSERT_TRUE(written.write_all(as_bytes(content).subspan(size / 3)));
        EXPECT_EQ(written.stat()->size, size);
        ASSERT_TRUE(written.close());
        // Comparing inside EXPECT_TRUE keeps a mismatch from printing up to 20 MB of noise.
        EXPECT_TRUE(content_of("file") == content) << size;

        // The expected size is a hint and may be wrong: absent, right, zero, half or 70,000 bytes
        // too large. The whole content must come back in each case, neither cut short nor padded.
        for (const auto expected : {std::optional<std::size_t>(), {size}, {0}, {size / 2}, {size + 70'000}}) {
            auto read = client.open(path("file"), OpenMode::read).value();
            if (expected)
                read.expect_size(*expected);
            // Without an expected size, the -1 turns into the largest std::size_t in the message.
            EXPECT_TRUE(read_to_end(read) == content) << size << " taken for " << expected.value_or(-1);
            EXPECT_EQ(read_to_end(read), "");
        }
    }
    support::settle(client);
    EXPECT_EQ(server.process.open_below(folder.path()), 0u);
}

TEST_F(RealServer, ANewFileNeverReplacesOne) {
    EXPECT_EQ(failure_of(client.open(put("old", "kept"), OpenMode::create_new)), "Failure");
    EXPECT_EQ(content_of("old"), "kept");
    ASSERT_TRUE(client.open(path("new"), OpenMode::create_new, {.permissions = 0600}));
    EXPECT_EQ(fs::status(path("new")).permissions(), fs::perms(0600));
}

TEST_F(RealServer, ARefusedWriteIsNeverForgotten) {
    const support::SftpServer full(support::SftpServerProcess::with_small_disk);
    // What write_all answers is ignored, since the refusal may come back during it or no sooner
    // than the flush. From then on the file must repeat the failure at each call, and closing it
    // must still free the server's handle.
    auto file = full.client->open(path("file"), OpenMode::create_new).value();
    (void)file.write_all(as_bytes(noise(150'000)));
    EXPECT_EQ(failure_of(file.flush()), "Failure");
    EXPECT_EQ(failure_of(file.flush()), "Failure");
    EXPECT_EQ(failure_of(file.write_all(as_bytes("more"))), "Failure");
    EXPECT_EQ(failure_of(file.close()), "Failure");
    support::settle(*full.client);
    EXPECT_EQ(full.process.open_below(folder.path()), 0u);
}

TEST_F(RealServer, ServesManyThreadsUntilItDies) {
    const auto content = noise(700'001);
    std::atomic<int> rounds = 0;
    // TRY leaves the lambda with the first error, which is the one way out of this endless loop.
    // Each worker has a file of its own, but they share the client.
    const auto work = [&](std::string name) -> Answer<void> {
        for (;; ++rounds) {
            auto written = TRY(client.open(path(name), OpenMode::create_or_truncate));
            TRY(written.write_all(as_bytes(content)));
            TRY(written.flush());
            auto read = TRY(client.open(path(name), OpenMode::read));
            const auto back = TRY(read_to_end(read));
            EXPECT_TRUE(back == content);
            TRY(client.read_dir(folder.path()));
        }
    };
    std::vector<std::future<Answer<void>>> workers;
    for (const auto* name : {"a", "b", "c", "d"})
        workers.push_back(std::async(std::launch::async, work, name));
    // This lets the workers get through 40 rounds before the kill. Should the first of them stop
    // early, its future is ready and the loop ends too, so the test fails below and doesn't hang.
    while (rounds < 40 && workers[0].wait_for(std::chrono::milliseconds(5)) == std::future_status::timeout) {
    }
    server.process.kill();
    for (auto& worker : workers)
        EXPECT_EQ(failure_of(worker.get()), "The connection to the server was lost");
}

} // namespace
} // namespace velith::sftp
