#pragma once

#include "utils/clock.h"

#include <string>
#include <string_view>

namespace velith::ssh::session_log {

// The host's name as it can stand in a file name on any system.
std::string safe_name(std::string_view host_name);

// What a log's files begin with: web01_2024-03-05_140709, in local time.
std::string file_stem(std::string_view host_name, const Clock& clock);

} // namespace velith::ssh::session_log
