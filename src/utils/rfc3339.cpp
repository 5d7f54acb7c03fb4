/*
 * Turns an RFC 3339 time into seconds since 1970, or gives nothing when a part doesn't fit. The
 * text is made lower case first, so "T" and "Z" pass in either case. Its fixed head is matched
 * against a pattern before numbers are read from known places; an optional fraction and the offset
 * follow.
 */
#include "utils/rfc3339.h"

#include "utils/text.h"

#include <algorithm>
#include <charconv>
#include <chrono>

namespace velith {

namespace {

// In the pattern, 0 stands for any digit.
bool has_form(std::string_view text, std::string_view pattern) {
    return std::ranges::equal(
        text, pattern, [](char c, char wanted) { return wanted == '0' ? text::is_digit(c) : c == wanted; });
}

// Checks nothing itself: the caller must have matched the form first, so that digits stand at
// these places.
int number_at(std::string_view text, std::size_t start, std::size_t digits = 2) {
    int number = 0;
    std::from_chars(text.data() + start, text.data() + start + digits, number);
    return number;
}

// "23:59" in seconds.
std::optional<int> hours_and_minutes(std::string_view text) {
    if (!has_form(text, "00:00") || number_at(text, 0) > 23 || number_at(text, 3) > 59)
        return std::nullopt;
    return number_at(text, 0) * 3600 + number_at(text, 3) * 60;
}

std::optional<int> offset_of(std::string_view text) {
    if (text == "z")
        return 0;
    if (!text.starts_with('+') && !text.starts_with('-'))
        return std::nullopt;
    return hours_and_minutes(text.substr(1)).transform([&](int time) {
        return text[0] == '-' ? -time : time;
    });
}

} // namespace

std::optional<std::int64_t> parse_rfc3339(std::string_view any_case) {
    using namespace std::chrono;
    constexpr std::string_view form = "0000-00-00t00:00:00";
    const auto lower = text::ascii_lower(any_case);
    const std::string_view text = lower;
    // A shorter text fails here too, so the substr() below can't start past the end.
    if (!has_form(text.substr(0, form.size()), form))
        return std::nullopt;
    auto rest = text.substr(form.size());
    if (rest.starts_with('.')) {
        const auto end = rest.find_first_not_of("0123456789", 1);
        // A dot needs a digit after it, and npos means that the digits run to the end, with no
        // offset.
        if (end == 1 || end == rest.npos)
            return std::nullopt;
        rest.remove_prefix(end);
    }
    const auto date = year(number_at(text, 0, 4)) / number_at(text, 5) / number_at(text, 8);
    const auto time = hours_and_minutes(text.substr(11, 5));
    const auto second = number_at(text, 17);
    const auto offset = offset_of(rest);
    if (!date.ok() || !time || second > 59 || !offset)
        return std::nullopt;
    // Local time minus offset is UTC: 12:00:00+01:00 adds 43200 - 3600 = 39600 seconds to the
    // start of the day.
    return sys_seconds(sys_days(date)).time_since_epoch().count() + *time + second - *offset;
}

} // namespace velith
