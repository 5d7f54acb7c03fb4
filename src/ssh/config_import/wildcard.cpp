/*
 * Matches a whole name against a pattern with "*" and "?" in a single loop, remembering only the
 * latest star instead of recursing.
 */
#include "ssh/config_import/wildcard.h"

namespace velith::ssh::config_import {

// Steps over UTF-8 continuation bytes, so that "?" and a growing star take whole characters.
static std::size_t next_character(std::string_view text, std::size_t at) {
    do
        ++at;
    while (at < text.size() && (text[at] & 0xc0) == 0x80);
    return at;
}

// After a mismatch only the latest star takes one more character: what an earlier one could take, it can too.
bool wildcard_match_within(std::string_view pattern, std::string_view name) {
    std::size_t in_pattern = 0;
    std::size_t behind_star = pattern.npos;
    std::size_t star_end = 0;
    for (std::size_t in_name = 0; in_name < name.size();) {
        const bool has_more = in_pattern < pattern.size();
        if (has_more && pattern[in_pattern] == '*') {
            behind_star = ++in_pattern;
            star_end = in_name;
        } else if (has_more && pattern[in_pattern] == '?') {
            ++in_pattern;
            in_name = next_character(name, in_name);
        } else if (has_more && pattern[in_pattern] == name[in_name]) {
            ++in_pattern;
            ++in_name;
        } else if (behind_star != pattern.npos) {
            // With "*ab" and "aab", the "b" fails at the second "a". The star then takes the first
            // "a", and "ab" matches the rest.
            in_pattern = behind_star;
            in_name = star_end = next_character(name, star_end);
        } else {
            return false;
        }
    }
    // The name is used up, so only stars may remain.
    return pattern.find_first_not_of('*', in_pattern) == pattern.npos;
}

} // namespace velith::ssh::config_import
