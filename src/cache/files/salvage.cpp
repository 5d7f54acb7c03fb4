#include "cache/files/salvage.h"

#include "cache/connection/transaction.h"
#include "cache/files/rebuild.h"
#include "cache/files/set_aside.h"
#include "cache/schema/device_rows.h"
#include "cache/schema/schema.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/format.h>
#include <unistd.h>

namespace velith::cache {

using std::filesystem::path;

namespace {

// Copies the rows in the order of their ids. Behind an unreadable place it goes on with the next id that can
// be read. Gives the number of such places.
Result<int, CacheError> copy_table(Database& damaged, Database& fresh, const std::string& table) {
    constexpr int steps_of_one = 64;
    constexpr std::int64_t longest_step = 1 << 20;
    const auto known = TRY(table_columns(damaged, table));
    auto columns = TRY(table_columns(fresh, table));
    std::erase_if(columns, [&](const auto& column) { return std::ranges::count(known, column) == 0; });
    if (columns.empty())
        return 0;
    const auto names = fmt::format("\"{}\"", fmt::join(columns, "\", \""));
    auto read = TRY(damaged.prepare(
        fmt::format("SELECT rowid, {} FROM \"{}\" WHERE rowid > ?1 ORDER BY rowid", names, table)));
    const std::vector<std::string_view> values(columns.size(), "?");
    auto write = TRY(fresh.prepare(fmt::format("INSERT OR REPLACE INTO \"{}\" ({}) VALUES ({})", table, names,
                                               fmt::join(values, ", "))));

    const auto first_behind = [&](std::int64_t id) -> Result<bool, SqlError> {
        TRY(read.bind(std::array{Parameter(id)}));
        return read.step();
    };

    int gaps = 0;
    for (std::int64_t last = 0;; ++last) {
        auto has_row = first_behind(last);
        for (; has_row && *has_row; has_row = read.step()) {
            last = std::get<std::int64_t>(read.value(0));
            std::vector<Parameter> row;
            const auto cells = read.row();
            for (std::size_t i = 1; i < cells.size(); ++i)
                row.emplace_back(cells[i]);
            TRY(write.bind(row));
            TRY(explain("Failed to keep a row: {}", write.finish()));
        }
        if (has_row)
            return gaps;
        ++gaps;
        std::int64_t step = 1;
        for (int failures = 1; !first_behind(last + step); ++failures) {
            last += step;
            if (failures > steps_of_one)
                step *= 2;
            if (step > longest_step)
                return gaps;
        }
        // A long step may have passed rows that can be read.
        while (step > 1)
            if (!first_behind(last + (step /= 2)))
                last += step;
    }
}

Result<void, CacheError> copy_rows(Database& damaged, Database& fresh) {
    auto transaction = TRY(Transaction::begin(fresh, "the rows of a damaged cache"));
    for (const auto& table : TRY(fresh.rows<std::string>(
             "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT GLOB 'sqlite_*'"))) {
        const auto gaps = copy_table(damaged, fresh, table);
        if (gaps)
            log::info("[CacheConnection] Kept the readable rows of {}; unreadable places: {}", table, *gaps);
        else if (gaps.error().kind() == CacheError::Kind::DiskFull)
            return Fail(gaps.error());
        else
            log::error("[CacheConnection] Could not read {}: {}", table, gaps.error().display());
    }
    // What a server has of the lost rows comes back only if nothing says that they are here.
    TRY(fresh.run_batch(
        "DELETE FROM sync_state; DELETE FROM cache_metadata WHERE key GLOB 'last_full_sync*'"));
    TRY(transaction.commit());
    // The ids of the queues are never given twice.
    CarriedDeviceRows counted;
    for (auto& [table, last] :
         damaged.rows<std::string, std::int64_t>("SELECT name, seq FROM sqlite_sequence")
             .value_or(std::vector<std::tuple<std::string, std::int64_t>>()))
        counted.counters.emplace_back(table, last);
    TRY(write_device_rows(fresh, counted, true));
    return {};
}

} // namespace

bool is_damaged(Database& database, const path& file) {
    const path mark = damage_mark(file);
    if (!database.is_damaged() && !file_exists(mark))
        return false;
    const auto found = database.row<std::string>("PRAGMA integrity_check(1)");
    if (found && *found == "ok") {
        ::unlink(mark.c_str());
        return false;
    }
    return true;
}

Result<OpenCache, CacheError> salvage_cache(Database damaged, const path& file, const CacheKey& key) {
    log::error("[CacheConnection] The cache is damaged - moving what can be read into a new one");
    const path rebuild = with_suffix(file, ".rebuild");
    const auto built = [&] {
        Database old = std::move(damaged); // closed before the files change places
        return build_cache(rebuild, key, [&](Database& fresh) { return copy_rows(old, fresh); });
    }();
    if (!built) {
        remove_with_sidecars(rebuild);
        log::error("[CacheConnection] Could not build the new cache ({}); the damaged one stays in use",
                   built.error().display());
        return OpenCache{CacheConnection(TRY(open_with_key(file, key))), {}};
    }
    const path kept = next_set_aside_path(file);
    TRY(exchange_files(file, kept, rebuild));
    ::unlink(damage_mark(file).c_str());
    log::warn("[CacheConnection] Damaged cache kept at \"{}\"", kept.native());
    return OpenCache{CacheConnection(TRY(open_with_key(file, key))), {.replaced = true}};
}

} // namespace velith::cache
