#include "cache/files/salvage.h"

#include "cache/connection/transaction.h"
#include "cache/files/rebuild.h"
#include "cache/files/set_aside.h"
#include "cache/schema/device_rows.h"
#include "cache/schema/schema.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/format.h>
#include <functional>
#include <map>
#include <set>
#include <unistd.h>

namespace velith::cache {

using std::filesystem::path;

namespace {

bool tells_of_damage(const CacheError& error) {
    return error.kind() == CacheError::Kind::Damaged;
}

// Whether the first row with this id or a higher one can be read. Any other failure than damage may pass, as
// a lock or too little memory does, and must not cost rows.
Result<bool, CacheError> can_read(Statement& read, std::int64_t id) {
    TRY(read.bind(std::array{Parameter(id)}));
    const auto row = read.step();
    if (!row && !tells_of_damage(row.error()))
        return Fail(row.error());
    return row.has_value();
}

// The lowest id from which on rows can be read again, behind the unreadable place at `id`. Nothing if the
// table ends with that place.
Result<std::optional<std::int64_t>, CacheError> find_end_of_gap(Statement& read, std::int64_t id) {
    // Few large rows lie on a page, and small steps find a good page between two bad ones. But each attempt
    // can take a failing drive seconds, so it can't go on like that.
    constexpr int small_steps = 16;
    constexpr std::int64_t longest_step = 1 << 20;
    std::int64_t step = 1;
    for (int attempts = 1; !TRY(can_read(read, id + step)); ++attempts) {
        if (step == longest_step)
            return std::nullopt;
        id += step;
        if (attempts >= small_steps)
            step *= 2;
    }
    std::int64_t end = id + step;
    while (end - id > 1) {
        const auto middle = id + (end - id) / 2;
        (TRY(can_read(read, middle)) ? end : id) = middle;
    }
    return end;
}

// Hands over all rows that can be read, and gives the number of unreadable places between them. The statement
// selects the rows from the id ?1 on, each with its id first.
Result<int, CacheError> read_rows(Statement& read,
                                  const std::function<Result<void, CacheError>(const SqlRow&)>& take) {
    int gaps = 0;
    std::optional<std::int64_t> tried_again;
    for (std::optional<std::int64_t> next = 0; next;) {
        TRY(read.bind(std::array{Parameter(*next)}));
        auto has_row = read.step();
        for (; has_row && *has_row; has_row = read.step()) {
            const auto row = read.row();
            next = std::get<std::int64_t>(row[0]) + 1;
            TRY(take(row));
        }
        if (has_row)
            break;
        if (!tells_of_damage(has_row.error()))
            return Fail(has_row.error());
        ++gaps;
        // The fault may lie in the row before: a changed page at a row's end shows only when the next is
        // read.
        if (next == tried_again || !TRY(can_read(read, *next)))
            next = TRY(find_end_of_gap(read, *next));
        tried_again = next;
    }
    return gaps;
}

struct ListedTable {
    std::int64_t first_page = 0;
    std::string statement; // that creates it
};

struct TableList {
    std::map<std::string, ListedTable> tables;
    bool has_gaps = false;
};

Result<TableList, CacheError> list_tables(Database& database) {
    TableList list;
    auto read = TRY(database.prepare("SELECT rowid, name, rootpage, sql FROM sqlite_master "
                                     "WHERE rowid >= ?1 AND type = 'table' ORDER BY rowid"));
    list.has_gaps = TRY(read_rows(read, [&](const SqlRow& row) -> Result<void, CacheError> {
        list.tables[std::get<std::string>(row[1])] = {std::get<std::int64_t>(row[2]),
                                                      std::get<std::string>(row[3])};
        return {};
    }));
    return list;
}

// SQLite knows no table that the file lists at a bad place or behind it, also when the drive reads that place
// at a later attempt. This tells it of those that can be read by now, and of the others if all these lie
// where the new file has them: the same statements have made both files then. Gives the tables that stay
// unknown.
Result<std::set<std::string>, CacheError> find_unlisted_tables(Database& damaged, Database& fresh) {
    const auto list = TRY(list_tables(damaged));
    const auto usual = TRY(list_tables(fresh)).tables;
    const bool is_usual = !list.tables.empty() && std::ranges::all_of(list.tables, [&](const auto& listed) {
        const auto place = usual.find(listed.first);
        return place == usual.end() || place->second.first_page == listed.second.first_page;
    });
    std::set<std::string> unknown;
    for (const auto& [name, usual_table] : usual) {
        if (!TRY(table_columns(damaged, name)).empty())
            continue;
        const auto listed = list.tables.find(name);
        if (listed == list.tables.end() && !list.has_gaps)
            continue; // the file never had it
        const auto* table = listed != list.tables.end() ? &listed->second : is_usual ? &usual_table : nullptr;
        if (!table || !damaged.know_table(table->first_page, table->statement))
            unknown.insert(name);
    }
    return unknown;
}

// A long row goes on in pages of its own. If the last of them was changed, it reads as zeros, and a text that
// reaches into it ends with them.
bool ends_in_changed_page(const SqlRow& row) {
    return std::ranges::any_of(row, [](const SqlValue& value) {
        const auto* text = std::get_if<std::string>(&value);
        return text && text->ends_with('\0');
    });
}

// Copies all rows that can be read, and gives the number of unreadable places between them.
Result<int, CacheError> copy_table(Database& damaged, Database& fresh, const std::string& table) {
    const auto known = TRY(table_columns(damaged, table));
    auto columns = TRY(table_columns(fresh, table));
    std::erase_if(columns, [&](const auto& column) { return std::ranges::count(known, column) == 0; });
    if (columns.empty())
        return 0;
    const auto names = fmt::format("\"{}\"", fmt::join(columns, "\", \""));
    auto read = TRY(damaged.prepare(
        fmt::format("SELECT rowid, {} FROM \"{}\" WHERE rowid >= ?1 ORDER BY rowid", names, table)));
    const std::vector<std::string_view> values(columns.size(), "?");
    auto write = TRY(fresh.prepare(
        fmt::format("INSERT OR IGNORE INTO \"{}\" ({}) VALUES ({})", table, names, fmt::join(values, ", "))));
    int broken = 0;
    const int gaps = TRY(read_rows(read, [&](const SqlRow& row) -> Result<void, CacheError> {
        if (ends_in_changed_page(row)) {
            ++broken;
            return {};
        }
        TRY(write.bind(std::vector<Parameter>(row.begin() + 1, row.end())));
        TRY(explain("Failed to keep a row: {}", write.finish()));
        return {};
    }));
    return std::max(gaps, broken);
}

// Called when the queue has lost changes of which the server doesn't know. The next sync would silently put
// its version over an edited entry: with this stamp it keeps a copy first. A new entry would wait for ever:
// among those that are only on this device the person sees it, and can send it. A team has no such entries,
// so its new ones are kept as copies too.
Result<void, CacheError> keep_unsent_changes(Database& fresh) {
    for (const auto& table : TRY(tables_with_column(fresh, "teamId"))) {
        if (std::ranges::count(TRY(table_columns(fresh, table)), "syncedAt") == 0)
            continue;
        constexpr std::string_view unsent =
            "source = 'cloud' AND id NOT IN (SELECT entityId FROM sync_queue)";
        TRY(fresh.execute(fmt::format("UPDATE {} SET syncedAt = ?1 WHERE {} AND (syncedAt < updatedAt OR "
                                      "syncedAt IS NULL AND teamId IS NOT NULL)",
                                      table, unsent),
                          beyond_any_stamp));
        TRY(fresh.execute(fmt::format(
            "UPDATE OR IGNORE {} SET source = 'device' WHERE {} AND syncedAt IS NULL", table, unsent)));
    }
    return {};
}

// Gives whether rows may be missing. None are when only indexes were damaged.
Result<bool, CacheError> copy_rows(Database& damaged, Database& fresh) {
    auto transaction = TRY(Transaction::begin(fresh, "the rows of a damaged cache"));
    const auto unknown = TRY(find_unlisted_tables(damaged, fresh));
    bool has_gaps = false;
    bool has_lost_changes = false;
    for (const auto& table : TRY(fresh.rows<std::string>(
             "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT GLOB 'sqlite_*'")))
        if (const int gaps = unknown.contains(table) ? 1 : TRY(copy_table(damaged, fresh, table))) {
            log::error("[CacheConnection] Could not read all of {}; unreadable places: {}", table, gaps);
            has_gaps = true;
            has_lost_changes |= table == "sync_queue";
        }
    if (has_lost_changes)
        TRY(keep_unsent_changes(fresh));
    TRY(transaction.commit());
    // The fresh file goes on counting where the damaged one had stopped: a queued change must never get the
    // id of an earlier one.
    CarriedDeviceRows counted;
    for (auto& [table, last] :
         damaged.rows<std::string, std::int64_t>("SELECT name, seq FROM sqlite_sequence")
             .value_or(std::vector<std::tuple<std::string, std::int64_t>>()))
        counted.counters.emplace_back(table, last);
    TRY(write_device_rows(fresh, counted, true));
    return has_gaps;
}

} // namespace

bool is_damaged(Database& database, const path& file) {
    const path mark = damage_mark(file);
    if (!database.is_damaged() && !file_exists(mark))
        return false;
    const auto version = read_schema_version(database);
    if (!version || *version > SCHEMA_VERSION)
        return false; // a newer program's file may hold tables that this one can't copy
    const auto found = database.row<std::string>("PRAGMA integrity_check(1)");
    if (!found)
        return tells_of_damage(found.error()); // another failure may pass, and the next start looks again
    if (*found != "ok")
        return true;
    ::unlink(mark.c_str());
    return false;
}

Result<bool, CacheError> holds_vault(Database& database) {
    // No index has the column "mac", so the rows themselves must be readable.
    if (TRY(database.row<std::int64_t>("SELECT 1 FROM account_registry WHERE mac <> '' UNION ALL "
                                       "SELECT 1 FROM local_accounts WHERE mac <> ''")))
        return true;
    for (const auto& vault :
         TRY(database.rows<std::string>("SELECT userId FROM local_vault WHERE mac <> ''")))
        if (TRY(count_device_rows(database, vault)) > 0)
            return true;
    return false;
}

Result<OpenCache, CacheError> salvage_cache(Database damaged, const path& file, const CacheKey& key,
                                            bool needs_vault) {
    log::error("[CacheConnection] The cache is damaged - moving what can be read into a new one");
    const path rebuild = with_suffix(file, ".rebuild");
    bool has_gaps = false;
    const auto built = [&] {
        Database old = std::move(damaged); // closed before the files change places
        return build_cache(rebuild, key, [&](Database& fresh) -> Result<void, CacheError> {
            has_gaps = TRY(copy_rows(old, fresh));
            if (needs_vault && !TRY(holds_vault(fresh)))
                return Fail(CacheError::Corruption("no vault is left in the damaged one"));
            return {};
        });
    }();
    if (!built) {
        auto still_damaged = open_with_key(file, key);
        // In use, an outdated file would be marked as a current one, and would keep its old tables for good.
        if (!still_damaged || TRY(needs_schema_reset(*still_damaged)))
            return Fail(built.error());
        return OpenCache{CacheConnection(std::move(*still_damaged)), {}};
    }
    const path kept = next_set_aside_path(file);
    TRY(exchange_files(file, kept, rebuild));
    ::unlink(damage_mark(file).c_str());
    log::warn("[CacheConnection] Damaged cache kept at \"{}\"", kept.native());
    return OpenCache{CacheConnection(TRY(open_with_key(file, key))), {.replaced = has_gaps}};
}

} // namespace velith::cache
