#pragma once

#include "utils/log.h"

#include <chrono>
#include <filesystem>
#include <string>

namespace velith::lib {

// `wanted` is the text of APP_LOG_LEVEL, null when it isn't set.
log::Level log_level(const char* wanted);

// The name for the run that starts at this time: "velith_2026-12-16_22-23-49.log".
std::string log_file_name(std::chrono::system_clock::time_point start);

// Removes the logs of earlier runs but the newest nine.
void prune_log_files(const std::filesystem::path& folder, const std::string& current);

} // namespace velith::lib
