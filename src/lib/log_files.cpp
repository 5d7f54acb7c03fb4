/*
 * Picks the log level, names a log file by its start time and deletes the oldest logs. Pruning
 * relies on the naming: names sort by time, so no file's date has to be read.
 */
#include "lib/log_files.h"

#include "utils/text.h"

#include <algorithm>
#include <ctime>
#include <vector>

namespace velith::lib {

static constexpr std::size_t most_older_logs = 9;

// Case doesn't matter, and a null, empty or unknown text gives info.
log::Level log_level(const char* wanted) {
    const std::string level = wanted ? text::lower(wanted) : "";
    if (level == "error")
        return log::Level::error;
    if (level == "warn")
        return log::Level::warn;
    if (level == "debug")
        return log::Level::debug;
    if (level == "trace")
        return log::Level::trace;
    return log::Level::info;
}

std::string log_file_name(std::chrono::system_clock::time_point start) {
    const auto seconds = std::chrono::system_clock::to_time_t(start);
    std::tm local{};
    localtime_r(&seconds, &local);
    char name[64];
    // strftime returns the length it wrote, 30 characters for a year of four digits, and the
    // string takes just those.
    return {name, std::strftime(name, sizeof name, "velith_%Y-%m-%d_%H-%M-%S.log", &local)};
}

void prune_log_files(const std::filesystem::path& folder, const std::string& current) {
    std::vector<std::string> older;
    std::error_code failed;
    for (std::filesystem::directory_iterator entry(folder, failed), end; !failed && entry != end;
         entry.increment(failed)) {
        std::error_code unknown;
        const auto name = entry->path().filename().string();
        // The status is that of a link itself, so a link is neither counted nor removed, whatever
        // its name.
        if (entry->symlink_status(unknown).type() == std::filesystem::file_type::regular &&
            text::is_utf8(name) && name.starts_with("velith_") && name.ends_with(".log") && name != current)
            older.push_back(name);
    }
    std::ranges::sort(older, std::greater());
    // The newest come first, so the first nine stay: of twelve older logs, those at 9, 10 and 11
    // go.
    for (std::size_t i = most_older_logs; i < older.size(); ++i) {
        std::error_code refused;
        std::filesystem::remove(folder / older[i], refused);
        if (refused)
            log::warn("[Setup] Failed to prune old log file {}: {}", older[i], refused.message());
    }
}

} // namespace velith::lib
