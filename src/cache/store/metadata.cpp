/*
 * Reads, writes and deletes the texts in cache_metadata, singly by key or listed by a common key
 * prefix.
 */
#include "cache/store/metadata.h"

namespace velith::cache {

Result<std::optional<std::string>, SqlError> read_metadata(Database& database, std::string_view key) {
    return database.row<std::string>("SELECT value FROM cache_metadata WHERE key = ?1", key);
}

Result<void, SqlError> write_metadata(Database& database, std::string_view key, std::string_view value) {
    // Writing to an existing key replaces its value, so "1" and then "2" under one key leave a
    // single row with "2".
    TRY(database.execute("INSERT INTO cache_metadata (key, value) VALUES (?1, ?2) "
                         "ON CONFLICT(key) DO UPDATE SET value = excluded.value",
                         key, value));
    return {};
}

Result<void, SqlError> delete_metadata(Database& database, std::string_view key) {
    TRY(database.execute("DELETE FROM cache_metadata WHERE key = ?1", key));
    return {};
}

// Comparing with substr, unlike LIKE, gives % and _ in the prefix no special meaning. An empty
// prefix matches each key.
Result<std::vector<std::tuple<std::string, std::string>>, SqlError>
metadata_with_prefix(Database& database, std::string_view prefix) {
    // SQLite counts characters, not bytes, so it has to measure the prefix itself.
    return database.rows<std::string, std::string>(
        "SELECT key, value FROM cache_metadata WHERE substr(key, 1, length(?1)) = ?1 ORDER BY key", prefix);
}

} // namespace velith::cache
