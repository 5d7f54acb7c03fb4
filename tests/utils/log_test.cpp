/*
 * Logs into a file in a temporary folder and checks the lines that arrive. lines() flushes before
 * it reads, so a test calls it after its last log call. The level and the open file belong to the
 * log, not to the fixture, and outlive a single test.
 */
#include "utils/log.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <regex>
#include <thread>

using namespace velith;

namespace {

class LogFile : public testing::Test {
  protected:
    LogFile() {
        // mkdtemp overwrites the six X in place, so it needs a string of its own that can be
        // changed.
        std::string pattern = testing::TempDir() + "velith-log-XXXXXX";
        folder_ = mkdtemp(pattern.data());
        file_ = folder_ / "velith.log";
    }

    ~LogFile() override { std::filesystem::remove_all(folder_); }

    std::vector<std::string> lines() {
        log::flush(60);
        std::ifstream in(file_);
        std::vector<std::string> lines;
        for (std::string line; std::getline(in, line);)
            lines.push_back(line);
        return lines;
    }

    std::filesystem::path folder_;
    std::filesystem::path file_;
};

TEST_F(LogFile, HoldsTheLinesOfItsLevel) {
    // The line that is already there must survive, as opening appends.
    std::ofstream(file_) << "earlier\n";
    ASSERT_TRUE(log::open_file(file_));
    log::info("[Setup] {} of {}", 1, "two");
    log::debug("[Setup] nobody sees this");
    log::set_level(log::Level::error);
    log::warn("[Setup] nor this");
    // Set back because later tests log at info.
    log::set_level(log::Level::info);
    const auto found = lines();
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0], "earlier");
    const std::regex line(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3} INFO \[Setup\] 1 of two)");
    EXPECT_TRUE(std::regex_match(found[1], line)) << found[1];
}

TEST_F(LogFile, StartsEmptyAgainWhenFull) {
    std::ofstream(file_).close();
    // Makes a file ten bytes short of 50 million without writing them. The next line is longer
    // than that, so it must end up alone in the file.
    std::filesystem::resize_file(file_, 49'999'990);
    ASSERT_TRUE(log::open_file(file_));
    log::error("[Log] over the limit");
    EXPECT_EQ(lines().size(), 1u);
    EXPECT_LT(std::filesystem::file_size(file_), 200u);
}

TEST_F(LogFile, KeepsEachThreadsOrder) {
    ASSERT_TRUE(log::open_file(file_));
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([=] {
            for (int i = 0; i < 100; ++i)
                log::info("{} {}", thread, i);
        });
    // Destroying the jthreads joins them, so all 400 lines are logged before the file is read.
    threads.clear();
    std::vector<int> next(4);
    for (const auto& line : lines()) {
        int thread = 0, number = 0;
        ASSERT_EQ(std::sscanf(line.c_str() + line.find("INFO") + 5, "%d %d", &thread, &number), 2) << line;
        // Lines of different threads may mix, but within one thread the numbers must run 0, 1, 2
        // and on; next holds the number due for each.
        EXPECT_EQ(number, next.at(thread)++);
    }
    EXPECT_EQ(next, std::vector<int>(4, 100));
}

} // namespace
