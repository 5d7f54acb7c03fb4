#pragma once

#include <string_view>

namespace velith::ssh::config_import {

inline bool has_wildcard(std::string_view name) {
    return name.find_first_of("*?") != name.npos;
}

// "*" stands for any run of characters, "?" for one. Case matters. The time grows at most with the product of
// the two lengths.
bool wildcard_match_within(std::string_view pattern, std::string_view name);

} // namespace velith::ssh::config_import
