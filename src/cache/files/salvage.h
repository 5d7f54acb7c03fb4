#pragma once

#include "cache/connection/connection.h"
#include "utils/exact_number.h"

// A cache of which some pages can't be read any more, as after a fault of the drive. It opens, but each
// statement that needs such a page fails.
namespace velith::cache {

// Marks a synced row that may hold a change of which the server doesn't know.
constexpr std::int64_t beyond_any_stamp = most_exact;

// Whether the file was found damaged, now or in an earlier run.
bool is_damaged(Database& database, const std::filesystem::path& file);

// Whether somebody can go on with it: it has an account of a server, which gives the rest, or a local vault
// with an entry.
Result<bool, CacheError> holds_vault(Database& database);

// Puts a new cache with all rows that can still be read in its place, and keeps the damaged file. If that
// fails, the damaged cache stays in use, unless it is also outdated. With `needs_vault` it fails with
// CacheError::Corruption when no vault is left.
Result<OpenCache, CacheError> salvage_cache(Database damaged, const std::filesystem::path& file,
                                            const CacheKey& key, bool needs_vault = false);

} // namespace velith::cache
