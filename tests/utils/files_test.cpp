/*
 * Tests reading, atomic replacement and staging of files on a real file system, along with the
 * query for free space. The fixture gives each test a folder of its own and removes it afterwards.
 * Linux specifics such as pipes, /proc, /dev/zero and resource limits serve to produce the awkward
 * cases.
 */
#include "utils/files.h"
#include "utils/free_space.h"

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>

using namespace velith;

namespace {

class Files : public testing::Test {
  protected:
    Files() {
        // mkdtemp writes the chosen name over the six X, so it needs a string it can change.
        std::string pattern = testing::TempDir() + "velith-files-XXXXXX";
        folder_ = mkdtemp(pattern.data());
        file_ = folder_ / "file";
    }

    ~Files() override { std::filesystem::remove_all(folder_); }

    std::filesystem::path folder_;
    std::filesystem::path file_;
};

TEST_F(Files, AreReplacedWhole) {
    EXPECT_EQ(read_file(file_).error(), IoError::from_code(ENOENT));
    // The length is given because the literal would otherwise end at its NUL byte. This content is
    // shorter than the one it replaces, so leftovers of the first would show.
    const std::string content("a\0b", 3);
    ASSERT_TRUE(replace_file(file_, "a longer first content"));
    ASSERT_TRUE(replace_file(file_, content));
    EXPECT_EQ(read_file(file_), content);
    EXPECT_EQ(std::filesystem::status(file_).permissions(), std::filesystem::perms(0600));
}

TEST_F(Files, ThatTellNoSizeAreReadWhole) {
    ASSERT_EQ(mkfifo(file_.c_str(), 0600), 0);
    std::string content;
    // Gives 88,890 bytes, more than the usual 65,536 of a Linux pipe, so the reader has to go on
    // reading while the writer refills it.
    for (int i = 0; i < 20'000; ++i)
        content += std::to_string(i);
    // Opening a pipe waits for the other end, hence the thread. It is joined before content, which
    // it reads, is destroyed.
    const std::jthread writer([&] { std::ofstream(file_) << content; });
    EXPECT_EQ(read_file(file_), content);
}

TEST_F(Files, KeepTheirContentWhenTheNewOneDoesNotFit) {
    ASSERT_TRUE(replace_file(file_, "old"));
    // Without this, exceeding the limit would kill the process instead of making the write fail
    // with EFBIG.
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // The hard limit stays as it was, so the soft one can be raised again.
    const rlimit small{100'000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const auto written = replace_file(file_, std::string(1'000'000, 'x'));
    // Restored before the checks, so that the limit does not touch what the test program itself
    // writes.
    setrlimit(RLIMIT_FSIZE, &before);

    EXPECT_EQ(written.error(), IoError::from_code(EFBIG));
    EXPECT_EQ(read_file(file_), "old");
    // One entry means that the failed attempt left no temporary file behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 1);
}

TEST_F(Files, ThatAreStagedReplaceNothingUntilTheyAreRenamed) {
    ASSERT_TRUE(replace_file(file_, "old"));
    const auto temporary = folder_ / "temporary";
    {
        // A staged file that is not renamed disappears with its object, which is why the same name
        // can be taken again below. While it exists, a second one is refused and leaves it
        // unharmed.
        const auto dropped = StagedFile::at(temporary, "dropped");
        EXPECT_EQ(StagedFile::at(temporary, "second").error(), IoError::from_code(EEXIST));
        EXPECT_EQ(read_file(temporary), "dropped");
    }
    auto staged = StagedFile::at(temporary, "new");
    ASSERT_TRUE(staged);
    EXPECT_EQ(read_file(file_), "old");
    ASSERT_TRUE(staged->rename_to(file_));
    EXPECT_EQ(read_file(file_), "new");
    EXPECT_FALSE(exists(temporary));
}

TEST_F(Files, FromOutsideAreReadOnlyWhenTheyAreRegularAndSmall) {
    using enum UnreadFile::Reason;
    ASSERT_TRUE(replace_file(file_, "12345"));
    create_symlink(file_, folder_ / "link");
    create_symlink("loop", folder_ / "loop");
    ASSERT_EQ(mkfifo((folder_ / "pipe").c_str(), 0600), 0);
    ASSERT_EQ(mknod((folder_ / "socket").c_str(), S_IFSOCK | 0600, 0), 0);

    // The limit is inclusive, five bytes fitting into 5, and links are followed.
    EXPECT_EQ(read_regular_file(folder_ / "link", 5)->view(), "12345");
    // With a limit of 4 the five bytes are too many. The pipe has no writer and /dev/zero has no
    // end, so both have to be turned away without waiting or reading on.
    const std::pair<std::filesystem::path, UnreadFile::Reason> cases[] = {
        {file_, too_large},
        {"/proc/self/status", too_large},            // claims to be empty
        {"/proc/sys/vm/drop_caches", not_permitted}, // even for root
        {folder_ / "none", missing},
        {folder_, not_regular},
        {folder_ / "pipe", not_regular},
        {folder_ / "socket", not_regular},
        {"/dev/zero", not_regular},
        {folder_ / "loop", other},
    };
    for (const auto& [path, reason] : cases) {
        const auto content = read_regular_file(path, 4);
        ASSERT_FALSE(content) << path;
        EXPECT_EQ(content.error().reason, reason) << path;
    }
}

// A file system that reports no size, like /proc, gives no value rather than 0, which would read
// as a full disk.
TEST(FreeSpace, IsUnknownWhereTheDiskTellsNoSize) {
    EXPECT_GT(free_space("/").value(), 0);
    EXPECT_EQ(free_space("/proc"), std::nullopt);
    EXPECT_EQ(free_space("/missing"), std::nullopt);
}

} // namespace
