/*
 * Checks how a log level is read from a word, how a log file is named after its start, and which
 * files pruning removes from a folder.
 */
#include "lib/log_files.h"
#include "support/temporary_folder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <set>

namespace velith::lib {
namespace {

TEST(LogFiles, TakeTheirLevelFromAnExactWord) {
    using enum log::Level;
    // Case doesn't matter, but the word must fit entirely: " debug" with its space falls back to
    // info, as an unset value does.
    const std::pair<const char*, log::Level> rows[] = {
        {"DEBUG", debug}, {"trace", trace}, {"Warn", warn}, {"error", error},
        {" debug", info}, {"off", info},    {"", info},     {nullptr, info},
    };
    for (const auto& [word, level] : rows)
        EXPECT_EQ(log_level(word), level) << (word ? word : "unset");
}

TEST(LogFiles, AreNamedAfterTheLocalTimeOfTheStart) {
    std::tm start{.tm_sec = 3, .tm_min = 5, .tm_hour = 9, .tm_mday = 2, .tm_mon = 2, .tm_year = 127};
    // With -1, mktime itself finds out whether summer time applies, so the local time comes back
    // unchanged in any time zone.
    start.tm_isdst = -1;
    EXPECT_EQ(log_file_name(std::chrono::system_clock::from_time_t(std::mktime(&start))),
              "velith_2027-03-02_09-05-03.log");
}

TEST(LogFiles, OnlyOldLogsCountAndGo) {
    const support::TemporaryFolder folder;
    const std::string current = "velith_1999.log"; // the clock was set back
    // The current log has the oldest name and stays all the same. The others are near misses that
    // must neither go nor take a place among the eight logs kept beside it, 2003 to 2010.
    std::set<std::string> kept = {current,           "x.log",           "velith_2000.log.1",
                                  "Velith_2000.log", "velith_\xff.log", "velith_notes.log"};
    for (int year = 2003; year <= 2010; ++year)
        kept.insert("velith_" + std::to_string(year) + ".log");
    for (const auto& name : kept)
        std::ofstream(folder / name).put('x');
    for (const char* name : {"velith_2001.log", "velith_2002.log"})
        std::ofstream(folder / name).put('x');
    // By name these two would be the newest logs. If a folder or a link counted, 2003 and 2004
    // would be pushed out.
    std::filesystem::create_directory(folder / "velith_2030.log");
    std::filesystem::create_symlink("x.log", folder / "velith_2031.log");
    kept.insert({"velith_2030.log", "velith_2031.log"});

    prune_log_files(folder.path(), current);

    std::set<std::string> left;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
        left.insert(entry.path().filename());
    EXPECT_EQ(left, kept);
}

} // namespace
} // namespace velith::lib
