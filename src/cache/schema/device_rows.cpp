/*
 * Carries rows from one cache file to another by way of memory. read_device_rows collects them as
 * tables tagged with a group, retain_groups and drop_accounts can thin them out, and
 * write_device_rows puts them into the target file. Writing uses one transaction with a savepoint
 * for each group, so a group that fails is undone alone and reported in CarryOutcome. Columns are
 * matched by name, so the two files may differ in them, but a carried table that the target lacks
 * makes its group fail.
 */
#include "cache/schema/device_rows.h"

#include "cache/connection/transaction.h"
#include "cache/schema/schema.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::cache {

namespace {

// Groups that aren't named after a table. A new name of this kind must also be added to
// is_known_group.
constexpr std::string_view device_entries = "device rows";
constexpr std::string_view metadata = "metadata";
constexpr std::string_view id_counters = "id counters";

// Here rows of the device stand beside others, so the source column decides which are carried.
// They share one group, so a failure in one of these tables undoes the rows of all of them.
constexpr std::string_view record_tables[] = {
    "cache_personal_workspace", "cache_encrypted_keys",   "cache_encrypted_identity",
    "cache_encrypted_host",     "cache_encrypted_folder", "cache_encrypted_fingerprint",
};

// The rows of each of these tables are a group: they are carried into a new file together or not at all.
constexpr std::string_view device_only_tables[] = {
    "local_vault",
    "sync_queue",
    "sync_quarantine",
    "dead_letter_queue",
    "device_state",
    "local_accounts",
    "offline_sessions",
    "remembered_sessions",
    "account_registry",
    "local_user_state",
    "cache_user_host_auth_overrides",
    "cache_user_folder_favorites",
};

// Their ids are counted up and never given twice.
constexpr std::string_view queue_tables[] = {"sync_queue", "sync_quarantine", "dead_letter_queue"};

bool contains(const auto& range, const auto& value) {
    return std::ranges::find(range, value) != std::ranges::end(range);
}

// The place also serves as an index into a SqlRow: the rows are read with SELECT *, which gives
// the columns in the order of table_columns.
std::optional<std::size_t> place_of(const std::vector<std::string>& columns, std::string_view name) {
    const auto found = std::ranges::find(columns, name);
    if (found == columns.end())
        return std::nullopt;
    return found - columns.begin();
}

bool is_empty(const CarriedTable& table) {
    return table.rows.empty();
}

Result<void, CacheError> read_metadata(Database& database, CarriedDeviceRows& carried) {
    const auto columns = TRY(table_columns(database, "cache_metadata"));
    if (columns.empty())
        return {};
    // The setting whether personal entries are synced goes with the device's entries, in their group. The
    // time of the last full sync stays behind, since the new file hasn't seen that sync.
    for (const auto& [group, is_with_entries] :
         {std::pair(device_entries, true), std::pair(metadata, false)}) {
        // The GLOB gives 1 or 0 and is compared with the flag, so one query serves both groups: a
        // key that starts with "personal_sync_" is read in the first round, other keys in the
        // second.
        auto rows =
            database.rows<SqlRow>("SELECT * FROM cache_metadata WHERE (key GLOB 'personal_sync_*') = ?1 "
                                  "AND key <> 'last_full_sync' AND NOT key GLOB 'last_full_sync:*'",
                                  is_with_entries);
        carried.tables.push_back(
            {.table = "cache_metadata",
             .group = std::string(group),
             .columns = columns,
             .rows = TRY(explain("Failed to read carried metadata: {}", std::move(rows))),
             .replace = true});
    }
    return {};
}

// A prepared statement that takes some of the carried columns of each row.
class RowStatement {
  public:
    RowStatement(Statement statement, std::vector<std::size_t> places)
        : statement_(std::move(statement)), places_(std::move(places)) {}

    // Gives the number of rows written, which write_table takes as 0 when OR IGNORE skipped the
    // row.
    Result<std::int64_t, SqlError> run(const SqlRow& row) {
        TRY(bind(row));
        return statement_.finish();
    }

    Result<bool, SqlError> finds(const SqlRow& row) {
        TRY(bind(row));
        return statement_.step();
    }

  private:
    // The order of places_ must be the order of the question marks in the statement, since the
    // values are bound by position.
    Result<void, SqlError> bind(const SqlRow& row) {
        std::vector<Parameter> parameters;
        for (const std::size_t place : places_)
            parameters.emplace_back(row[place]);
        return statement_.bind(parameters);
    }

    Statement statement_;
    std::vector<std::size_t> places_;
};

// Writes a table's rows and gives the number of those that are new.
Result<std::int64_t, CacheError> write_table(Database& database, const CarriedTable& carried,
                                             bool keep_existing) {
    const auto target = TRY(table_columns(database, carried.table));
    const auto key = TRY(primary_key_columns(database, carried.table));

    // kept runs parallel to names, and compared to conditions. With carried columns id, note, old,
    // a target that has id and note, and the key id, kept is {0, 1} and compared is {0}. The
    // values of old are left behind.
    std::vector<std::size_t> kept;
    std::vector<std::string> names;
    std::vector<std::size_t> compared;
    std::vector<std::string> conditions;
    for (std::size_t place = 0; place < carried.columns.size(); ++place) {
        const std::string& column = carried.columns[place];
        if (!contains(target, column))
            continue;
        kept.push_back(place);
        names.push_back(column);
        // IS rather than =, so that a NULL matches a NULL.
        if (carried.compare_all || contains(key, column)) {
            compared.push_back(place);
            conditions.push_back(column + " IS ?");
        }
    }

    auto prepare = [&](const std::string& statement) {
        return explain("Failed to prepare device row restore: {}", database.prepare(statement));
    };
    // keep_existing wins over replace, so a cache in use keeps its own metadata. With neither, a
    // clash is an SQL error and fails the group.
    const std::string_view conflict = keep_existing ? "OR IGNORE " : carried.replace ? "OR REPLACE " : "";
    const std::vector<std::string_view> values(names.size(), "?");
    RowStatement insert(TRY(prepare(fmt::format("INSERT {}INTO {} ({}) VALUES ({})", conflict, carried.table,
                                                fmt::join(names, ", "), fmt::join(values, ", ")))),
                        kept);
    // Stays empty when no column can be compared, as for a table without a declared key: a WHERE
    // without conditions would not parse. A skipped row then counts as a failure.
    std::optional<RowStatement> same;
    if (!compared.empty())
        same.emplace(TRY(prepare(fmt::format("SELECT 1 FROM {} WHERE {}", carried.table,
                                             fmt::join(conditions, " AND ")))),
                     compared);

    std::int64_t written = 0;
    for (const SqlRow& row : carried.rows) {
        const auto changed = TRY(explain("Failed to restore a device row: {}", insert.run(row)));
        written += changed;
        // OR IGNORE skips a row both when its place is taken and when a required column would be
        // NULL, so the skip alone doesn't tell whether the data is there. If the lookup finds the
        // row, it is already in the file and isn't counted as new. In a queue, id 5 with other
        // contents isn't found, and the group fails instead of losing the row silently.
        if (changed == 0 && !(same && TRY(explain("Failed to compare a device row: {}", same->finds(row)))))
            return Fail(CacheError::Database(
                fmt::format("A row of {} cannot be carried: the cache holds another row in its place, or the "
                            "row lacks a column the cache requires",
                            carried.table)));
    }
    return written;
}

// A counter only goes up: with 12 in the file, a carried 9 leaves 12 and a carried 15 makes it 15.
// Tables that the target lacks are skipped. The result is 0 because counters aren't rows and must
// not add to the restored count.
Result<std::int64_t, CacheError> restore_counters(Database& database, const CarriedDeviceRows& rows) {
    for (const auto& [table, last] : rows.counters) {
        if (TRY(table_columns(database, table)).empty())
            continue;
        constexpr fmt::format_string<std::string&> failure = "Failed to restore an id counter: {}";
        const auto raised = TRY(
            explain(failure, database.execute("UPDATE sqlite_sequence SET seq = max(seq, ?2) WHERE name = ?1",
                                              table, last)));
        // SQLite has no counter row for a table before its first insert, so the update may find
        // nothing to raise.
        if (!raised)
            TRY(explain(failure, database.execute("INSERT INTO sqlite_sequence (name, seq) VALUES (?1, ?2)",
                                                  table, last)));
    }
    return 0;
}

// Runs the work, which writes one group's rows and gives the number of new ones. If it fails, all that it
// wrote is undone, and the other groups are carried all the same.
template <class Work>
Result<void, CacheError> carry_group(Database& database, CarryOutcome& outcome, std::string_view group,
                                     Work work) {
    // The savepoint lies within the transaction of write_device_rows, so releasing it doesn't
    // commit yet. An error of the work is recorded in the outcome, while an error of the savepoint
    // statements themselves ends the whole carry.
    TRY(explain("Failed to begin a carry group: {}", database.run_batch("SAVEPOINT carry_group")));
    const Result<std::int64_t, CacheError> written = work();
    if (written) {
        TRY(explain("Failed to keep a carry group: {}", database.run_batch("RELEASE carry_group")));
        outcome.restored += *written;
    } else {
        // ROLLBACK TO undoes the changes but leaves the savepoint open, so it has to be released
        // as well.
        TRY(explain("Failed to undo a carry group: {}",
                    database.run_batch("ROLLBACK TO carry_group; RELEASE carry_group")));
        outcome.failed.emplace_back(group, written.error());
    }
    return {};
}

} // namespace

// Filters the tables alone; the counters stay whatever the groups are. An empty list removes all
// tables.
void CarriedDeviceRows::retain_groups(const std::vector<std::string>& groups) {
    if (!contains(groups, every_group))
        std::erase_if(tables, [&](const CarriedTable& table) { return !contains(groups, table.group); });
}

// Finds a row's account in cacheOwnerUserId, or else in userId; in cache_metadata it is part of
// the key. Tables with neither column are left whole.
void CarriedDeviceRows::drop_accounts(const std::vector<std::string>& accounts) {
    for (CarriedTable& table : tables) {
        const bool is_metadata = table.table == "cache_metadata";
        auto place = place_of(table.columns, is_metadata ? "key" : "cacheOwnerUserId");
        if (!place && !is_metadata)
            place = place_of(table.columns, "userId");
        if (!place)
            continue;
        std::erase_if(table.rows, [&](const SqlRow& row) {
            const auto* value = std::get_if<std::string>(&row[*place]);
            // A NULL or a value that isn't text names no account, so its row is kept.
            if (!value || !is_metadata)
                return value && contains(accounts, *value);
            // The example splits into "dek_floor" and "u1", and the second part is compared. A key
            // without a colon belongs to no account and stays.
            const auto parts = text::split(*value, ':'); // "dek_floor:u1"
            return parts.size() > 1 && contains(accounts, parts[1]);
        });
    }
    std::erase_if(tables, is_empty);
}

// The name of a record table isn't a group: "cache_encrypted_keys" gives false, since its rows
// travel as "device rows".
bool is_known_group(std::string_view name) {
    return name == every_group || name == device_entries || name == metadata || name == id_counters ||
           contains(device_only_tables, name);
}

Result<CarriedDeviceRows, CacheError> read_device_rows(Database& database) {
    CarriedDeviceRows carried;
    for (const std::string_view table : record_tables) {
        const auto columns = TRY(table_columns(database, table));
        // Covers a missing table too, because table_columns then gives an empty list.
        if (!contains(columns, "source"))
            continue;
        auto rows = database.rows<SqlRow>(fmt::format("SELECT * FROM {} WHERE source = ?1", table), "device");
        carried.tables.push_back({.table = std::string(table),
                                  .group = std::string(device_entries),
                                  .columns = columns,
                                  .rows = TRY(explain("Failed to read device rows: {}", std::move(rows)))});
    }

    for (const std::string_view table : device_only_tables) {
        const auto columns = TRY(table_columns(database, table));
        if (columns.empty())
            continue;
        auto rows = database.rows<SqlRow>(fmt::format("SELECT * FROM {}", table));
        carried.tables.push_back({.table = std::string(table),
                                  .group = std::string(table),
                                  .columns = columns,
                                  .rows = TRY(explain("Failed to read carried rows: {}", std::move(rows))),
                                  .compare_all = contains(queue_tables, table)});
    }

    // SQLite keeps its counters in a table that exists only once a table needs it.
    if (!TRY(table_columns(database, "sqlite_sequence")).empty())
        for (auto& [table, last] :
             TRY(explain("Failed to read id counters: {}",
                         database.rows<std::string, std::int64_t>("SELECT name, seq FROM sqlite_sequence"))))
            if (contains(queue_tables, table))
                carried.counters.emplace_back(table, last);

    TRY(read_metadata(database, carried));
    // Removes only tables, so an emptied queue still hands on its counter and its old ids aren't
    // given again.
    std::erase_if(carried.tables, is_empty);
    return carried;
}

// Success means that the transaction was committed, not that every group was carried: the caller
// has to look at outcome.failed.
Result<CarryOutcome, CacheError> write_device_rows(Database& database, const CarriedDeviceRows& rows,
                                                   bool keep_existing) {
    // The views point into rows.tables, which outlives them. Groups are written in the order in
    // which they first appear there.
    std::vector<std::string_view> groups;
    for (const CarriedTable& table : rows.tables)
        if (!contains(groups, table.group))
            groups.push_back(table.group);

    auto transaction = TRY(Transaction::begin(database, "device row restore"));
    CarryOutcome outcome;
    for (const std::string_view group : groups)
        TRY(carry_group(database, outcome, group, [&] -> Result<std::int64_t, CacheError> {
            std::int64_t written = 0;
            for (const CarriedTable& table : rows.tables)
                if (table.group == group)
                    written += TRY(write_table(database, table, keep_existing));
            return written;
        }));
    // The counters form a group of their own, so they are raised even when the rows of a queue
    // could not be carried.
    if (!rows.counters.empty())
        TRY(carry_group(database, outcome, id_counters, [&] { return restore_counters(database, rows); }));
    TRY(transaction.commit());
    return outcome;
}

// Adds up the counts of the record tables. Unlike read_device_rows it doesn't skip a missing table
// or column but fails, so the schema has to be in place first.
Result<std::int64_t, CacheError> count_device_rows(Database& database, std::string_view account) {
    std::int64_t count = 0;
    for (const std::string_view table : record_tables) {
        const auto query =
            fmt::format("SELECT count(*) FROM {} WHERE cacheOwnerUserId = ?1 AND source = 'device'", table);
        count += TRY(explain("Failed to count device rows: {}", database.row<std::int64_t>(query, account)))
                     .value_or(0);
    }
    return count;
}

} // namespace velith::cache
