#pragma once

#include "cache/connection/database.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace velith::cache {

inline constexpr std::int64_t SCHEMA_VERSION = 3;

// Makes the tables, indexes and columns that are missing, and leaves the others as they are. There are no
// other migrations: a file of an older version is replaced by a new one.
Result<void, CacheError> initialize_schema(Database& database);
// True for a file that is too old to be used.
Result<bool, CacheError> needs_schema_reset(Database& database);
Result<std::int64_t, CacheError> read_schema_version(Database& database);

// Marks the file: its personal content keys are each bound to their entry. Nothing in velith reads the mark.
Result<void, CacheError> mark_bound_wraps(Database& database);

Result<std::vector<std::string>, SqlError> tables_with_column(Database& database, std::string_view column);
// In the order of the table; none when there is no such table.
Result<std::vector<std::string>, CacheError> table_columns(Database& database, std::string_view table);
// In the order of the key.
Result<std::vector<std::string>, CacheError> primary_key_columns(Database& database, std::string_view table);

} // namespace velith::cache
