/*
 * Compares parse_rfc3339() with known Unix seconds, then feeds it texts that must give no value.
 */
#include "utils/rfc3339.h"

#include <gtest/gtest.h>

namespace velith {
namespace {

TEST(Rfc3339, GivesWholeSecondsWithTheOffsetApplied) {
    // The offset is subtracted, so 09:30 at +01:30 is 08:00 UTC. Fractions round down even before
    // 1970: 23:59:59.999 gives -1, not 0.
    const std::pair<const char*, std::int64_t> rows[] = {
        {"1970-01-01T00:00:00Z", 0},
        {"1969-12-31T23:59:59.999Z", -1},
        {"2027-01-15t08:00:00z", 1'800'000'000},
        {"2027-01-15T09:30:00.123456789012+01:30", 1'800'000'000},
        {"2027-01-14T23:00:00-09:00", 1'800'000'000},
        {"2028-02-29T00:00:00Z", 1'835'395'200},
        {"9999-12-31T23:59:59Z", 253'402'300'799},
    };
    for (const auto& [text, seconds] : rows)
        EXPECT_EQ(parse_rfc3339(text), seconds) << text;
    // Among these are a 29 February outside a leap year, a leap second and an offset without its
    // colon.
    for (const char* text :
         {"", "2027-01-15", "2027-01-15T08:00:00", "2027-01-15 08:00:00Z", "2027-02-29T00:00:00Z",
          "2027-13-01T00:00:00Z", "2027-01-15T24:00:00Z", "2016-12-31T23:59:60Z", "2027-01-15T08:00:00.Z",
          "2027-01-15T08:00:00.5", "2027-01-15T08:00:00+0100", "2027-01-15T08:00:00+24:00",
          "2027-01-15T08:00:00Z "})
        EXPECT_EQ(parse_rfc3339(text), std::nullopt) << text;
}

} // namespace
} // namespace velith
