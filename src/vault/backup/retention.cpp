#include "vault/backup/retention.h"

#include "error/io_error.h"
#include "utils/log.h"

#include <algorithm>
#include <charconv>
#include <ctime>
#include <fmt/format.h>
#include <map>
#include <sys/stat.h>
#include <unistd.h>

namespace velith::vault::backup_auto {

namespace {

namespace fs = std::filesystem;
using std::chrono::year_month_day;

constexpr std::string_view ending = ".velith-vault";
constexpr std::string_view earlier_beginning = "earlier-";
// Behind the name of a file that is still being written. 0 stands for any character.
constexpr std::string_view leftover_ending = ".00000000-0000-4000-0000-000000000000.tmp";
constexpr std::size_t kept_newest = 7;
constexpr int kept_weeks = 4;

bool is_regular(const fs::path& path) {
    std::error_code unknown;
    return fs::is_regular_file(fs::symlink_status(path, unknown));
}

std::vector<std::string> names_in(const fs::path& folder) {
    std::vector<std::string> names;
    std::error_code failure;
    for (fs::directory_iterator at(folder, failure), end; !failure && at != end; at.increment(failure))
        names.push_back(at->path().filename());
    return names;
}

std::optional<uid_t> owner_of(const fs::path& path) {
    struct stat status;
    return ::lstat(path.c_str(), &status) == 0 ? std::optional(status.st_uid) : std::nullopt;
}

// Only files with that owner count. Somebody else who may write to the folder could otherwise push the good
// backups out with newer files of such names. On a drive without owners all files have the same one.
std::map<std::string, Day> own_files(const fs::path& folder, std::string_view series,
                                     std::optional<uid_t> owner) {
    std::map<std::string, Day> files;
    for (const auto& name : names_in(folder))
        if (is_own_file(folder, name, series) && owner_of(folder / name) == owner)
            files.emplace(name, *day_of(name, series));
    return files;
}

// The day in the name that a file has while it is written. Nothing for any other name.
std::optional<Day> day_of_leftover(std::string_view name, std::string_view series) {
    const auto length = file_name(series, Day()).size();
    const bool has_shape =
        name.size() == 1 + length + leftover_ending.size() && name.starts_with('.') &&
        std::ranges::equal(name.substr(1 + length), leftover_ending,
                           [](char c, char pattern) { return pattern == '0' || c == pattern; });
    return has_shape ? day_of(name.substr(1, length), series) : std::nullopt;
}

std::set<Day> stale_on(Day today, const std::set<Day>& days) {
    std::map<int, std::vector<Day>> weeks; // by their age, each with its oldest day first
    for (const Day day : days)
        if (const auto age = (today - day).count(); age >= 0 && age / 7 < kept_weeks)
            weeks[static_cast<int>(age / 7)].push_back(day);

    const auto newest = std::min(days.size(), kept_newest);
    std::set<Day> stale(days.begin(), std::prev(days.end(), static_cast<std::ptrdiff_t>(newest)));
    // The oldest of a past week stays. If a newer one took its place each day, none would ever get older than
    // a week. Only a folder that was never cleared has all seven, and there the newest is as good a start. Of
    // this week it is the newest, which was just written: the others can be from before the clock was set
    // back.
    for (const auto& [age, of_week] : weeks)
        stale.erase(age == 0 || of_week.size() == 7 ? of_week.back() : of_week.front());
    return stale;
}

} // namespace

Day local_day(std::int64_t utc_ms) {
    const std::time_t seconds = utc_ms / 1000;
    std::tm local{};
    ::tzset(); // the computer may have changed its time zone since the program started
    ::localtime_r(&seconds, &local);
    return std::chrono::year(local.tm_year + 1900) / (local.tm_mon + 1) / local.tm_mday;
}

std::string incomplete(std::string_view series) {
    return fmt::format("{}-incomplete", series);
}

std::string file_name(std::string_view series, Day day) {
    const year_month_day date(day);
    return fmt::format("velith-auto-{}-{:04}-{:02}-{:02}{}", series, static_cast<int>(date.year()),
                       static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), ending);
}

std::string earlier(std::string_view name) {
    return fmt::format("{}{}", earlier_beginning, name);
}

std::optional<Day> day_of(std::string_view name, std::string_view series) {
    while (name.starts_with(earlier_beginning))
        name.remove_prefix(earlier_beginning.size());
    constexpr std::size_t date_length = 10;
    if (name.size() < date_length + ending.size())
        return std::nullopt;
    const char* const text = name.data() + name.size() - ending.size() - date_length;
    const auto number = [&](std::size_t from, std::size_t to) {
        unsigned value = 0;
        std::from_chars(text + from, text + to, value);
        return static_cast<int>(value);
    };
    const year_month_day date = std::chrono::year(number(0, 4)) / number(5, 7) / number(8, 10);
    // If some part of the name isn't a number or a date, the name made of the result differs.
    if (!date.ok() || file_name(series, date) != name)
        return std::nullopt;
    return date;
}

bool is_own_file(const fs::path& folder, const std::string& name, std::string_view series) {
    return day_of(name, series) && is_regular(folder / name);
}

std::set<Day> stale_days(const std::set<Day>& days, Day today) {
    auto stale = stale_on(today, days);
    auto others = days;
    others.erase(today);
    if (others.empty())
        return stale;
    // One start with a wrong clock must not make all others old: they have to be so by their own dates too.
    const auto by_the_last = stale_on(*others.rbegin() + std::chrono::days(1), days);
    std::erase_if(stale, [&](Day day) { return !by_the_last.contains(day); });
    return stale;
}

std::vector<fs::path> rotate(const fs::path& folder, std::string_view series, Day today,
                             const std::string& written) {
    const auto owner = owner_of(folder / written);
    std::vector<fs::path> deleted;
    std::set<Day> days;
    for (const auto& its_series : {std::string(series), incomplete(series)}) {
        const auto files = own_files(folder, its_series, owner);
        for (const auto& [name, day] : files)
            days.insert(day);
        const auto stale = stale_days(days, today);
        for (const auto& [name, day] : files) {
            if (!stale.contains(day))
                continue;
            if (::unlink((folder / name).c_str()) == 0)
                deleted.push_back(folder / name);
            else
                log::warn("[VaultBackup] an old backup was not deleted: {}", IoError::last().text);
        }
    }
    return deleted;
}

void clear_leftovers(const fs::path& folder, std::string_view series, Day today) {
    // Files of the last two days stay: a run may still be waiting for its drive.
    const Day newest = today - std::chrono::days(2);
    for (const auto& name : names_in(folder))
        for (const auto& its_series : {std::string(series), incomplete(series)})
            if (const auto day = day_of_leftover(name, its_series);
                day && *day <= newest && is_regular(folder / name))
                ::unlink((folder / name).c_str());
}

} // namespace velith::vault::backup_auto
