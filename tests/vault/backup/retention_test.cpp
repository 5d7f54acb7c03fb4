/*
 * Checks which dated backups are cleared away, and how their names and days are written and read.
 * Dates are given as ages in days before a fixed today, so a negative age lies in the future. One
 * test looks at single answers of stale_days, the next applies them day after day, as each answer
 * limits what later ones can choose from.
 */
#include "vault/backup/retention.h"

#include <gtest/gtest.h>
#include <numeric>

namespace velith::vault::backup_auto {
namespace {

using namespace std::chrono;

const Day today = 2024y / March / 5;

TEST(Retention, KeepsTheNewestSevenAndOneAWeek) {
    using Ages = std::vector<int>;
    Ages daily(40);
    std::iota(daily.begin(), daily.end(), 0);
    // Each pair holds the ages present and those that stay. Of forty days in a row, 0 to 6 are the
    // newest seven, and 7, 14 and 21 follow a week apart. In the second case only 800 goes,
    // however old the others are. In the third 19 goes though it is newer than 20.
    const std::pair<Ages, Ages> cases[] = {
        {daily, {0, 1, 2, 3, 4, 5, 6, 7, 14, 21}},
        {{100, 200, 300, 400, 500, 600, 700, 800}, {100, 200, 300, 400, 500, 600, 700}},
        {{0, 1, 2, 3, 4, 5, 6, 13, 19, 20, 27, 28}, {0, 1, 2, 3, 4, 5, 6, 13, 20, 27}},
        {{0, 1, 2, 3, 4, 5, 8, 9, 28}, {0, 1, 2, 3, 4, 5, 8, 9}},
        // After the clock was set back.
        {{-8, -7, -6, -5, -4, -3, -2, -1, 0, 1, 7}, {-8, -7, -6, -5, -4, -3, -2, 0, 1, 7}},
        // With a clock that is years behind or ahead, or some weeks.
        {{-4008, -4007, -4006, -4005, -4004, -4003, -4002, -4001, -3994, -3987, 0},
         {-4008, -4007, -4006, -4005, -4004, -4003, -4002, -4001, -3994, -3987, 0}},
        {{0, 4001, 4002, 4003, 4004, 4005, 4006, 4007, 4014, 4021},
         {0, 4001, 4002, 4003, 4004, 4005, 4006, 4007, 4014, 4021}},
        {{0, 20, 21, 22, 23, 24, 25, 26, 33, 40}, {0, 20, 21, 22, 23, 24, 25, 26, 33, 40}},
        {{}, {}},
    };
    for (const auto& [ages, expected] : cases) {
        std::set<Day> dates;
        for (const int age : ages)
            dates.insert(today - days(age));
        const auto stale = stale_days(dates, today);
        auto kept = ages;
        std::erase_if(kept, [&](int age) { return stale.contains(today - days(age)); });
        EXPECT_EQ(kept, expected);
    }
}

TEST(Retention, LetsBackupsGetFourWeeksOldThoughItClearsEachDay) {
    std::set<Day> kept;
    for (int day = 0; day < 100; ++day) {
        const Day now = today + days(day);
        kept.insert(now);
        for (const Day stale : stale_days(kept, now))
            kept.erase(stale);
        std::set<int> weeks;
        for (const Day one : kept)
            weeks.insert(static_cast<int>((now - one).count() / 7));
        // The first backup is 27 days old on day 27, and 27 / 7 is 3, so four weeks can be filled
        // from then on. An age of 28 would add a week 4 and fail.
        if (day >= 27)
            EXPECT_EQ(weeks, (std::set{0, 1, 2, 3})) << day;
        EXPECT_LE(kept.size(), 10u);
    }
}

TEST(Retention, KnowsItsOwnNamesToTheLetter) {
    EXPECT_EQ(file_name("u1", today), "velith-auto-u1-2024-03-05.velith-vault");
    for (const std::string beginning : {"", "earlier-", "earlier-earlier-"})
        EXPECT_EQ(day_of(beginning + "velith-auto-u1-2024-02-29.velith-vault", "u1"),
                  Day(2024y / February / 29));
    // Among the refused are days that do not exist, numbers without their zeros or with a sign,
    // and ids that only begin like u1.
    for (const std::string middle :
         {"u1-2023-02-29", "u1-2024-1-2", "u1-2024-13-01", "u1-2024_01_02", "u1-+024-01-02",
          "u1-2024-01-0\xff", "u1-x-2024-01-02", "u12-2024-01-02", "2024-01-02", ""})
        EXPECT_FALSE(day_of("velith-auto-" + middle + ".velith-vault", "u1")) << middle;
    for (const char* name :
         {"velith-auto-u1-2024-01-02.velith-vaulx", "earlier velith-auto-u1-2024-01-02.velith-vault",
          "../velith-auto-u1-2024-01-02.velith-vault", ""})
        EXPECT_FALSE(day_of(name, "u1")) << name;
}

TEST(Retention, CountsTheDaysOfTheDesktopsZone) {
    // The sign in TZ counts westward, so EAST-2 is ahead of UTC: 23:00 on 5 March is 01:00 on the
    // 6th there, but 18:00 on the 5th in WEST+5.
    const auto late_evening = duration_cast<milliseconds>((today + 23h).time_since_epoch()).count();
    ::setenv("TZ", "EAST-2", 1);
    EXPECT_EQ(local_day(late_evening), today + days(1));
    ::setenv("TZ", "WEST+5", 1);
    EXPECT_EQ(local_day(late_evening), today);
    ::unsetenv("TZ");
}

} // namespace
} // namespace velith::vault::backup_auto
