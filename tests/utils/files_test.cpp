#include "utils/files.h"

#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>
#include <sys/resource.h>

using namespace velith;

namespace {

class Files : public testing::Test {
  protected:
    Files() {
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
    const std::string content("a\0b", 3);
    ASSERT_TRUE(replace_file(file_, "a longer first content"));
    ASSERT_TRUE(replace_file(file_, content));
    EXPECT_EQ(read_file(file_), content);
    EXPECT_EQ(std::filesystem::status(file_).permissions(), std::filesystem::perms(0600));
}

TEST_F(Files, KeepTheirContentWhenTheNewOneDoesNotFit) {
    ASSERT_TRUE(replace_file(file_, "old"));
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{100'000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const auto written = replace_file(file_, std::string(1'000'000, 'x'));
    setrlimit(RLIMIT_FSIZE, &before);

    EXPECT_EQ(written.error(), IoError::from_code(EFBIG));
    EXPECT_EQ(read_file(file_), "old");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 1);
}

} // namespace
