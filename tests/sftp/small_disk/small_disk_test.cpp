#include "local_fs/text_files.h"
#include "sftp/transfer/transfers.h"

#include <sys/mount.h>

namespace velith::sftp {
namespace {

// Mounts are seen by this thread and by those that it starts afterwards. So these tests have a program of
// their own: elsewhere the transfers run on threads of earlier tests, and would fill the real disk.
const bool can_mount =
    ::unshare(CLONE_NEWNS) == 0 && ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;

class SmallDisk : public Transfers {
  protected:
    void SetUp() override {
        if (!can_mount || ::mount("tmpfs", here_.path().c_str(), "tmpfs", 0, "size=8m") < 0)
            GTEST_SKIP() << "nothing can be mounted here";
    }

    void TearDown() override { ::umount2(here_.path().c_str(), MNT_DETACH); }
};

TEST_F(SmallDisk, IsNotFilledByAFileWithoutEnd) {
    auto endless = job("1", Download, "a");
    endless.remotePath = "/proc/self/pagemap"; // 256 GB, and its size is 0
    endless.totalBytes = 0;
    EXPECT_EQ(run(endless), "failed: IO error: The file goes on far beyond its size on the server, and would "
                            "fill the disk");
    EXPECT_TRUE(is_empty(here_.path()));

    auto huge = job("4", Download, "a", ConflictPolicy::Overwrite);
    huge.remotePath = "/proc/self/pagemap";
    huge.totalBytes = 1ull << 60; // a size that the server has made up
    put(here_ / "a", "old");
    EXPECT_EQ(run(huge), "failed: IO error: The file is larger than the free space on the disk");
    EXPECT_TRUE(content_of(here_ / "a") == "old");
    remove(here_ / "a");

    auto proc = job("2", Download, "b");
    proc.remotePath = "/proc/self/maps";
    EXPECT_EQ(run(proc), "completed");
    EXPECT_GT(file_size(here_ / "b"), 0);

    put(there_ / "c", noise(6'000'000));
    EXPECT_EQ(run(job("3", Download, "c")), "completed");
}

TEST_F(SmallDisk, HasNoRoomForADownloadBesideTheFileThatItReplaces) {
    put(here_ / "a", noise(5'000'000));
    put(there_ / "a", noise(6'000'000));
    EXPECT_EQ(
        run(job("1", Download, "a", ConflictPolicy::Overwrite)),
        "failed: IO error: There is no room for the new file beside the old one. Delete the old one first.");
    EXPECT_TRUE(content_of(here_ / "a") == noise(5'000'000));
    remove(here_ / "a");
    EXPECT_EQ(run(job("2", Download, "a")), "completed");
}

TEST_F(SmallDisk, TakesATextThatIsNotLongerThanTheOldOne) {
    const std::string old(3'000'000, 'o'), shorter(2'000'000, 's');
    put(here_ / "a", old);
    put(here_ / "b", noise(8'000'000)); // as far as there is room
    const auto save = [&](std::string_view text) {
        return local_fs::write_text_file(here_ / "a", SecureString(text), {}, Stamp::of(as_bytes(old)));
    };
    EXPECT_EQ(save(old + "o").error(), "Failed to write file: No space left on device");
    EXPECT_TRUE(content_of(here_ / "a") == old);
    EXPECT_TRUE(save(shorter));
    EXPECT_TRUE(content_of(here_ / "a") == shorter);
    EXPECT_EQ(entries_in(here_.path()), 2);
}

// As in a container, where no other file can take its place.
TEST_F(SmallDisk, IsNoReasonToLoseAMountedFile) {
    put(here_ / "a", "old");
    ASSERT_EQ(::mount((here_ / "a").c_str(), (here_ / "a").c_str(), nullptr, MS_BIND, nullptr), 0);
    put(there_ / "a", noise(5'000'000));
    EXPECT_EQ(run(job("1", Download, "a", ConflictPolicy::Overwrite)),
              "failed: IO error: No space left on device");
    EXPECT_EQ(content_of(here_ / "a"), "old");
    put(there_ / "a", noise(3'000'000));
    EXPECT_EQ(run(job("2", Download, "a", ConflictPolicy::Overwrite)), "completed");
    EXPECT_TRUE(content_of(here_ / "a") == noise(3'000'000));
    EXPECT_EQ(std::ranges::distance(std::filesystem::directory_iterator(here_.path())), 1);
    ::umount2((here_ / "a").c_str(), MNT_DETACH);
}

} // namespace
} // namespace velith::sftp
