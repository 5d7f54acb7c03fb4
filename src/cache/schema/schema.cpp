/*
 * Brings a cache file up to the tables and columns this build needs, and answers questions about a
 * file's structure. initialize_schema runs the embedded SQL, adds later columns and raises the
 * version in one transaction, and can be repeated on a finished file. needs_schema_reset only
 * judges the file and has to be asked before that, because initialize_schema stamps an old file
 * with the current version and so hides its age.
 */
#include "cache/schema/schema.h"

#include "cache/connection/transaction.h"
#include "config/schema.sql.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::cache {

namespace {

constexpr std::string_view BOOTSTRAP_SQL = config::schema_sql;

// Each makes one table or index, named between backticks.
std::vector<std::string> bootstrap_statements() {
    constexpr std::string_view marker = "--> statement-breakpoint";
    std::vector<std::string> statements;
    for (std::size_t begin = 0; begin < BOOTSTRAP_SQL.size();) {
        // Without a further marker, find gives npos and min turns it into the end of the text, so
        // the last statement is taken whole and the loop stops.
        const std::size_t end = std::min(BOOTSTRAP_SQL.find(marker, begin), BOOTSTRAP_SQL.size());
        std::string statement(text::trim(BOOTSTRAP_SQL.substr(begin, end - begin)));
        // Turns "CREATE TABLE `t`" into "CREATE TABLE IF NOT EXISTS `t`". Each piece must hold a
        // backtick, or insert throws std::out_of_range; that goes for an empty piece after a final
        // marker too.
        statements.push_back(statement.insert(statement.find('`'), "IF NOT EXISTS "));
        begin = end + marker.size();
    }
    return statements;
}

// The type is pasted into ALTER TABLE as it stands, so it also holds the default. SQLite adds a
// NOT NULL column only with a default that isn't NULL.
struct Column {
    std::string_view table;
    std::string_view name;
    std::string_view type;
};

// Columns that were added without a new schema version, so that existing files of this version may lack them.
constexpr Column later_columns[] = {
    {"cache_user_host_auth_overrides", "addressHash", "text"},
    {"cache_user_host_auth_overrides", "beforeStored", "integer DEFAULT false NOT NULL"},
};

// Runs after the bootstrap statements, since ALTER TABLE needs the table. The columns are looked
// up first because SQLite has no IF NOT EXISTS for ADD COLUMN.
Result<void, CacheError> add_later_columns(Database& database) {
    for (const auto& [table, name, type] : later_columns) {
        const auto columns = TRY(table_columns(database, table));
        if (std::ranges::find(columns, name) != columns.end())
            continue;
        if (auto added =
                database.run_batch(fmt::format("ALTER TABLE `{}` ADD COLUMN `{}` {}", table, name, type));
            !added)
            return Fail(CacheError::Migration(added.error().text));
    }
    return {};
}

} // namespace

Result<void, CacheError> initialize_schema(Database& database) {
    log::info("[Cache] Initializing schema from bootstrap SQL...");
    const auto statements = bootstrap_statements();
    log::debug("[Cache] Found {} statements to execute", statements.size());
    // One transaction: a new file waits for the disk once, not once for every table.
    auto transaction = TRY(Transaction::begin(database, "the schema"));
    for (const std::string& statement : statements) {
        if (auto done = database.run_batch(statement); !done) {
            log::error("[Cache] Failed to execute: {}... Error: {}", statement.substr(0, 60),
                       done.error().text);
            return Fail(CacheError::Migration(done.error().text));
        }
    }
    TRY(add_later_columns(database));
    // A new file reads 0 and is stamped with 3, while a file at 4 keeps its 4. The stamp belongs
    // to the transaction, so a failure before the commit doesn't leave a version without its
    // tables.
    auto version = TRY(read_schema_version(database));
    if (version < SCHEMA_VERSION) {
        if (auto stamped = database.run_batch(fmt::format("PRAGMA user_version = {}", SCHEMA_VERSION));
            !stamped) {
            log::error("[Cache] Failed to stamp schema version: {}", stamped.error().text);
            return Fail(CacheError::Migration(stamped.error().text));
        }
        version = SCHEMA_VERSION;
    }
    TRY(transaction.commit());
    if (version > SCHEMA_VERSION)
        log::warn("[Cache] Cache was written by a newer schema version {} (this build: {}) — using it as it "
                  "is and keeping its version",
                  version, SCHEMA_VERSION);
    log::info("[Cache] Schema initialized successfully (version {})", version);
    return {};
}

// With the current version at 3, a file at 3 or 4 is kept, a file at 2 with cache_encrypted_keys
// is to be discarded, and one at 0 without that table counts as new.
Result<bool, CacheError> needs_schema_reset(Database& database) {
    const auto version = TRY(read_schema_version(database));
    if (version >= SCHEMA_VERSION)
        return false;
    // Without the tables of records the file is new, and only has to be filled.
    const auto records = TRY(database.row<std::int64_t>(
        "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'cache_encrypted_keys'"));
    if (records)
        log::warn("[Cache] Cache was written by schema version {} (current {}) — discarding it; a full sync "
                  "will repopulate",
                  version, SCHEMA_VERSION);
    return records.has_value();
}

Result<std::int64_t, CacheError> read_schema_version(Database& database) {
    const auto version = TRY(database.row<std::int64_t>("PRAGMA user_version"));
    if (!version)
        return Fail(CacheError::Database("the file has no schema version"));
    return *version;
}

// OR IGNORE keeps a mark that is already there, so this can run for each connection. It needs
// cache_metadata, hence its place after initialize_schema.
Result<void, CacheError> mark_bound_wraps(Database& database) {
    TRY(database.execute("INSERT OR IGNORE INTO cache_metadata (key, value) VALUES (?1, '1')",
                         "entry_wraps_bound:908-n5"));
    return {};
}

// Reads main.sqlite_master, so temporary tables of the connection aren't listed.
Result<std::vector<std::string>, SqlError> tables_with_column(Database& database, std::string_view column) {
    return database.rows<std::string>("SELECT m.name FROM main.sqlite_master m WHERE m.type = 'table' "
                                      "AND EXISTS (SELECT 1 FROM pragma_table_info(m.name) WHERE name = ?1) "
                                      "ORDER BY m.name",
                                      column);
}

Result<std::vector<std::string>, CacheError> table_columns(Database& database, std::string_view table) {
    return explain("Failed to read table info: {}",
                   database.rows<std::string>("SELECT name FROM pragma_table_info(?1) ORDER BY cid", table));
}

// pk is 0 outside the key and otherwise the place within it: PRIMARY KEY (b, a) gives b, then a,
// whatever their order in the table. The list is empty when no key is declared.
Result<std::vector<std::string>, CacheError> primary_key_columns(Database& database, std::string_view table) {
    return explain(
        "Failed to read table info: {}",
        database.rows<std::string>("SELECT name FROM pragma_table_info(?1) WHERE pk > 0 ORDER BY pk", table));
}

} // namespace velith::cache
