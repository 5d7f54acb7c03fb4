#include "cache/schema/write_guards.h"

#include "cache/schema/schema.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::cache {

namespace {

constexpr std::string_view owner = "cacheOwnerUserId";

constexpr std::string_view backend_only_keys[] = {
    "kt_*",                           // key-transparency records
    "share_*",                        // what this device remembers of shared entries
    "dek_floor:*",                    // the oldest data key that an account accepts
    "team_chain_pin:*",               // the last verified link of a team's key chain
    "team_directory_fill_approved:*", // whether a directory may change a team's members
};

std::string sql_name(std::string_view name) {
    std::string text = "\"";
    for (const char c : name)
        text += c == '"' ? "\"\"" : std::string(1, c);
    return text + '"';
}

Result<void, CacheError> guard_owners_of(Database& database, std::string_view table) {
    constexpr std::string_view refuse =
        "BEGIN SELECT RAISE(ABORT, 'a cache row never changes its owner'); END";
    TRY(database.run_batch(fmt::format("CREATE TEMP TRIGGER IF NOT EXISTS {} BEFORE UPDATE OF {} ON main.{} "
                                       "FOR EACH ROW WHEN NEW.{} IS NOT OLD.{} {}",
                                       sql_name(fmt::format("keep_owner_{}", table)), owner, sql_name(table),
                                       owner, owner, refuse)));
    const auto key = TRY(primary_key_columns(database, table));
    // With the owner in its key, a row can't take the place of another owner's.
    if (key.empty() || std::ranges::count(key, owner))
        return {};
    std::vector<std::string> same_key;
    for (const std::string& column : key)
        same_key.push_back(fmt::format("held.{0} IS NEW.{0}", sql_name(column)));
    TRY(database.run_batch(fmt::format("CREATE TEMP TRIGGER IF NOT EXISTS {} BEFORE INSERT ON main.{} "
                                       "FOR EACH ROW WHEN EXISTS (SELECT 1 FROM main.{} AS held "
                                       "WHERE {} AND held.{} IS NOT NEW.{}) {}",
                                       sql_name(fmt::format("keep_owner_on_insert_{}", table)),
                                       sql_name(table), sql_name(table), fmt::join(same_key, " AND "), owner,
                                       owner, refuse)));
    return {};
}

Result<void, CacheError> install_owner_guards(Database& database) {
    for (const std::string& table : TRY(tables_with_column(database, owner)))
        TRY(guard_owners_of(database, table));
    return {};
}

// True if a row's key is one that only the back end writes. `side` is the row's name in the trigger: OLD, NEW
// or an alias.
std::string backend_only_key_condition(std::string_view side) {
    std::vector<std::string> conditions;
    for (const auto keys : backend_only_keys)
        conditions.push_back(fmt::format("{}.key GLOB '{}'", side, keys));
    return fmt::format("({})", fmt::join(conditions, " OR "));
}

Result<void, CacheError> install_backend_only_guards(Database& database) {
    // The triggers see the rows that REPLACE removes only when they are recursive.
    TRY(database.run_batch(fmt::format("PRAGMA recursive_triggers = ON;"
                                       "CREATE TEMP TABLE IF NOT EXISTS {0} (yes INTEGER NOT NULL);"
                                       "DELETE FROM temp.{0};"
                                       "INSERT INTO temp.{0} (yes) VALUES (1);",
                                       writer_flag_table)));
    const std::string old_key = backend_only_key_condition("OLD");
    const std::string new_key = backend_only_key_condition("NEW");
    // A row that gets another row's rowid can take that row's place, and SQLite doesn't always run the
    // trigger for deletions then.
    const std::string takes_place =
        fmt::format("EXISTS (SELECT 1 FROM main.cache_metadata AS held WHERE held.rowid = NEW.rowid AND {})",
                    backend_only_key_condition("held"));
    const std::pair<const char*, std::string> guards[] = {
        {"insert", fmt::format("({} OR {})", new_key, takes_place)},
        {"update",
         fmt::format("({} OR {} OR (NEW.rowid IS NOT OLD.rowid AND {}))", old_key, new_key, takes_place)},
        {"delete", old_key},
    };
    for (const auto& [action, condition] : guards)
        TRY(database.run_batch(fmt::format(
            "CREATE TEMP TRIGGER IF NOT EXISTS backend_only_metadata_{0} BEFORE {0} ON main.cache_metadata "
            "FOR EACH ROW WHEN {1} AND (SELECT yes FROM temp.{2}) IS NOT 1 "
            "BEGIN SELECT RAISE(ABORT, 'this cache row is written by velith only'); END",
            action, condition, writer_flag_table)));
    return {};
}

Result<void, CacheError> explain_guards(std::string_view which, const Result<void, CacheError>& installed) {
    if (!installed)
        return Fail(CacheError::Database(
            fmt::format("Failed to install the {} guards: {}", which, installed.error().detail())));
    return {};
}

} // namespace

Result<void, CacheError> prepare_cache_connection(Database& database) {
    TRY(initialize_schema(database));
    TRY(mark_bound_wraps(database));
    TRY(explain_guards("owner", install_owner_guards(database)));
    return explain_guards("back-end-only", install_backend_only_guards(database));
}

} // namespace velith::cache
