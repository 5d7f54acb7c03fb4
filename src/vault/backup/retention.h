#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// A computer writes one automatic backup of an account a day at most, which is named
// "velith-auto-<account>-<computer>-2026-12-26.velith-vault". The part before the date is called its series.
// Files that such a backup must not replace have "earlier-" before their names, and go with the others of
// their day. The folder is the user's, and nothing in it is touched but regular files with exactly such a
// name, or with the one that a file has while it is written.
namespace velith::vault::backup_auto {

using Day = std::chrono::sys_days;

// The day of the calendar in the desktop's time zone.
Day local_day(std::int64_t utc_ms);

// The series of the backups that lack records which couldn't be read. Their names say so to whoever restores
// one, and none replaces a whole backup of the same day.
std::string incomplete(std::string_view series);

std::string file_name(std::string_view series, Day day);
// What a file with this name is called once another one has taken the name. If that happens again, the first
// file is "earlier-earlier-…".
std::string earlier(std::string_view name);
std::optional<Day> day_of(std::string_view name, std::string_view series);
// Whether it is a regular file with such a name. A link isn't, whatever it points to.
bool is_own_file(const std::filesystem::path& folder, const std::string& name, std::string_view series);

// The days whose backups may go: all but the newest seven and one of each of the last four weeks, counted
// from today and from the day after the last backup before.
std::set<Day> stale_days(const std::set<Day>& days, Day today);

// Deletes the stale files of the series, incomplete ones included, and tells which. No incomplete backup
// makes a whole one stale: that may be the last with the records that the others lack. Called with the name
// of today's file once that is written.
std::vector<std::filesystem::path> rotate(const std::filesystem::path& folder, std::string_view series,
                                          Day today, const std::string& written);
// Deletes the unfinished files of the series' runs that were killed.
void clear_leftovers(const std::filesystem::path& folder, std::string_view series, Day today);

} // namespace velith::vault::backup_auto
