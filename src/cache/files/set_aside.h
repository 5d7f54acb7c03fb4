#pragma once

#include "error/cache_error.h"
#include "error/io_error.h"
#include "utils/clock.h"
#include "utils/result.h"

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

// The cache's database file and its copies. A database that can't be used as it is isn't deleted but set
// aside, which means renamed: it may hold the only copy of a vault.
namespace velith::cache {

std::filesystem::path with_suffix(const std::filesystem::path& file, std::string_view suffix);
bool file_exists(const std::filesystem::path& file);
void sync_parent_dir(const std::filesystem::path& file);

// Moves a database that nobody has open to a name that is free. If the program is killed meanwhile, the file
// has its write-ahead log beside it, under the old name or the new one.
Result<void, IoError> move_database(const std::filesystem::path& from, const std::filesystem::path& to);
// Removes a database with all that is kept beside it.
void remove_with_sidecars(const std::filesystem::path& file);

// The copies set aside, the newest at the end.
std::vector<std::filesystem::path> set_aside_files(const std::filesystem::path& file);
std::filesystem::path next_set_aside_path(const std::filesystem::path& file,
                                          const Clock& clock = system_time());
// Gives the new name, or nothing when there is no file.
Result<std::optional<std::filesystem::path>, CacheError>
set_aside_database_files(const std::filesystem::path& file);
Result<void, CacheError> set_aside_database_files_as(const std::filesystem::path& file,
                                                     const std::filesystem::path& target);
// Whether a copy or an unfinished rebuild can take the place of a missing database.
bool has_substitute(const std::filesystem::path& file);
// Gives the log of a database that is gone another name, before a new database takes its own.
void keep_lost_log(const std::filesystem::path& file);
// Removes the logs and notes of copies that are gone.
void remove_orphans(const std::filesystem::path& file);

// Removes the cache and all copies. Nobody may have it open.
Result<void, CacheError> delete_database_files(const std::filesystem::path& file);

} // namespace velith::cache
