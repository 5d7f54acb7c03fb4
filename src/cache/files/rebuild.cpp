#include "cache/files/rebuild.h"

#include "cache/files/pending_note.h"
#include "cache/files/set_aside.h"
#include "cache/schema/device_rows.h"
#include "cache/schema/schema.h"
#include "utils/files.h"
#include "utils/log.h"

namespace velith::cache {

using std::filesystem::path;

namespace {

using Groups = std::vector<std::string>;

// Takes the database into a variable of its own, so that the old file is closed when this returns: a
// parameter could stay open until the caller's statement ends.
Result<CarriedDeviceRows, CacheError> take_device_rows(Database&& outdated) {
    Database old = std::move(outdated);
    return read_device_rows(old);
}

// Gives the groups of rows that couldn't be carried into the new file.
Result<Groups, CacheError> carry_rows(const Result<CarriedDeviceRows, CacheError>& rows, Database& fresh) {
    if (!rows) {
        log::error("[CacheConnection] Could not read the rows the server cannot give back out of the old "
                   "cache: {}",
                   rows.error().display());
        return Groups{std::string(every_group)};
    }
    if (rows->tables.empty())
        return Groups();
    const auto outcome = TRY(write_device_rows(fresh, *rows, false));
    log::info("[CacheConnection] Carried {} row(s) the server cannot give back into the new cache",
              outcome.restored);
    Groups left;
    for (const auto& [group, failure] : outcome.failed) {
        log::error("[CacheConnection] Could not carry the {} into the new cache: {}", group,
                   failure.display());
        left.push_back(group);
    }
    return left;
}

Result<OpenCache, CacheError> swap_in_rebuilt_cache(const path& file, const path& rebuild,
                                                    const CacheKey& key, const Groups& left) {
    const path old = next_set_aside_path(file);
    // The note is written before the old file moves: if the program is killed then, the next start still
    // knows which rows the old file has to give.
    TRY(write_pending_note(old, {.groups = left}));
    if (auto exchanged = exchange_files(file, old, rebuild); !exchanged) {
        remove_orphans(file);
        return Fail(exchanged.error());
    }
    auto database = TRY(open_with_key(file, key));
    if (left.empty())
        remove_with_sidecars(old);
    for (const std::string& group : left)
        log::error(
            "[CacheConnection] Could not carry the {} into the new cache; the old cache stays at \"{}\" "
            "and the next start tries again",
            group, old.native());
    return OpenCache{CacheConnection(std::move(database)), {.rebuilt = true, .left_out = left}};
}

Result<void, CacheError> write_cache(const path& file, const CacheKey& key,
                                     const std::function<Result<void, CacheError>(Database&)>& fill) {
    {
        auto fresh = TRY(open_with_key(file, key));
        TRY(initialize_schema(fresh));
        TRY(fill(fresh));
        TRY(mark_bound_wraps(fresh));
        // Moves the write-ahead log into the database file, so that this one file can be renamed alone.
        TRY(explain("Failed to finish the new cache: {}",
                    fresh.run_batch("PRAGMA wal_checkpoint(TRUNCATE); PRAGMA journal_mode = DELETE;")));
    }
    if (auto flushed = flush_to_disk(file); !flushed)
        return Fail(CacheError::Database("Failed to flush the new cache: " + flushed.error().text));
    return {};
}

} // namespace

Result<void, CacheError> build_cache(const path& rebuild, const CacheKey& key,
                                     const std::function<Result<void, CacheError>(Database&)>& fill) {
    remove_with_sidecars(rebuild);
    auto built = write_cache(rebuild, key, fill);
    if (!built) {
        remove_with_sidecars(rebuild);
        log::error("[CacheConnection] Could not build the new cache ({}); the old one stays in place",
                   built.error().display());
    }
    return built;
}

Result<void, CacheError> exchange_files(const path& file, const path& old, const path& rebuild) {
    TRY(set_aside_database_files_as(file, old));
    if (auto moved = move_database(rebuild, file); !moved) {
        if (move_database(old, file))
            remove_with_sidecars(rebuild);
        return Fail(CacheError::Database("Failed to move the rebuilt cache in: " + moved.error().text));
    }
    sync_parent_dir(file);
    return {};
}

Result<OpenCache, CacheError> rebuild_cache(Database outdated, const path& file, const CacheKey& key) {
    log::warn("[CacheConnection] Cache predates the current schema - rebuilding it");
    const path rebuild = with_suffix(file, ".rebuild");
    const auto rows = take_device_rows(std::move(outdated));
    Groups left;
    TRY(build_cache(rebuild, key, [&](Database& fresh) -> Result<void, CacheError> {
        left = TRY(carry_rows(rows, fresh));
        return {};
    }));
    return swap_in_rebuilt_cache(file, rebuild, key, left);
}

} // namespace velith::cache
