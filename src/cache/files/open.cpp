#include "cache/files/open.h"

#include "cache/files/pending_note.h"
#include "cache/files/rebuild.h"
#include "cache/files/salvage.h"
#include "cache/files/set_aside.h"
#include "cache/schema/device_rows.h"
#include "cache/schema/schema.h"
#include "utils/files.h"
#include "utils/log.h"

#include <algorithm>
#include <ranges>

namespace velith::cache {

using std::filesystem::path;

namespace {

using Groups = std::vector<std::string>;

Result<void, CacheError> move_into_place(const path& from, const path& file, std::string_view failure) {
    if (auto moved = move_database(from, file); !moved)
        return Fail(CacheError::Database(fmt::format("{}: {}", failure, moved.error().text)));
    sync_parent_dir(file);
    return {};
}

Result<void, CacheError> take_back(const path& copy, const path& file) {
    if (auto note = read_pending_note(copy); note && *note && !(*note)->removedAccounts.value.empty()) {
        // The whole file would bring back accounts that were removed since, so the note asks for the other
        // accounts' rows to be carried over instead.
        (*note)->groups = {std::string(every_group)};
        return write_pending_note(copy, **note);
    }
    return move_into_place(copy, file, "Failed to move the cache set aside back");
}

// True if the cache has rows besides those that every cache gets at its first start.
Result<bool, CacheError> holds_anything(Database& database) {
    for (const std::string& table :
         TRY(database.rows<std::string>("SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT "
                                        "IN ('cache_metadata', 'device_state', 'sqlite_sequence')")))
        if (TRY(database.row<std::int64_t>(fmt::format("SELECT 1 FROM \"{}\" LIMIT 1", table))))
            return true;
    return false;
}

// The newest copy that this key opens and that passes the check.
std::optional<path> newest_copy(const path& file, const CacheKey& key,
                                Result<bool, CacheError> (*check)(Database&)) {
    for (const path& copy : set_aside_files(file) | std::views::reverse)
        if (auto database = open_existing_with_key(copy, key); database && check(*database) == true)
            return copy;
    return std::nullopt;
}

// An empty copy would hide the vault in an older one.
std::optional<path> newest_filled_copy(const path& file, const CacheKey& key) {
    return newest_copy(file, key, holds_vault).or_else([&] {
        return newest_copy(file, key, holds_anything);
    });
}

Result<void, CacheError> take_back_newest_copy(const path& file, const CacheKey& key) {
    const auto copies = set_aside_files(file);
    if (copies.empty())
        return {};
    // Even a copy that this key doesn't open is moved back: opening it then fails, which sets it aside again
    // and reports the loss.
    const path copy = newest_filled_copy(file, key).value_or(copies.back());
    log::warn("[CacheConnection] No cache, but one set aside at \"{}\"; moving it back", copy.native());
    return take_back(copy, file);
}

Result<void, CacheError> finish_interrupted_moves(const path& file, const CacheKey& key) {
    const path rebuild = with_suffix(file, ".rebuild");
    std::error_code failure;
    if (std::filesystem::file_size(file, failure) == 0 && !failure)
        std::filesystem::remove(file, failure); // SQLite would take the empty file for a new cache
    if (file_exists(file)) {
        if (file_exists(rebuild))
            log::warn(
                "[CacheConnection] A cache rebuild was interrupted before it finished; starting it over");
        remove_with_sidecars(rebuild);
    } else if (file_exists(rebuild)) {
        log::warn("[CacheConnection] A cache rebuild was interrupted while the files changed places; "
                  "finishing it");
        TRY(move_into_place(rebuild, file, "Failed to move the rebuilt cache in"));
    } else {
        TRY(take_back_newest_copy(file, key));
    }
    remove_orphans(file);
    return {};
}

Result<CarryOutcome, CacheError> carry_rows(const path& copy, const Groups& groups,
                                            const Groups& removed_accounts, Database& cache,
                                            const CacheKey& key) {
    auto database = TRY(open_existing_with_key(copy, key));
    auto rows = TRY(read_device_rows(database));
    rows.retain_groups(groups);
    rows.drop_accounts(removed_accounts);
    return write_device_rows(cache, rows, true);
}

// Carries the rows that the copy's note lists into the cache. Gives the groups for which that failed.
Groups carry_what_is_owed(const path& copy, const PendingNote& note, Database& cache, const CacheKey& key) {
    Groups known;
    Groups unknown;
    for (const std::string& group : note.groups) {
        if (is_known_group(group)) {
            known.push_back(group);
            continue;
        }
        log::warn(
            "[CacheConnection] \"{}\" holds rows of a group this build does not know ({}); they stay there",
            copy.native(), group);
        unknown.push_back(group);
    }
    Groups owed;
    if (!known.empty()) {
        if (const auto outcome = carry_rows(copy, known, note.removedAccounts, cache, key)) {
            for (const auto& [group, failure] : outcome->failed) {
                log::error("[CacheConnection] Still cannot carry the {} out of \"{}\": {}", group,
                           copy.native(), failure.display());
                owed.push_back(group);
            }
        } else {
            log::error("[CacheConnection] Could not carry the rows left in \"{}\": {}", copy.native(),
                       outcome.error().display());
            owed = known;
        }
    }
    owed.insert(owed.end(), unknown.begin(), unknown.end());
    return owed;
}

// Tries again to carry over the rows that earlier starts had to leave in files set aside. Gives the groups
// that are still missing.
Groups retry_pending_carries(const path& file, Database& cache, const CacheKey& key) {
    Groups left_out;
    bool is_prepared = false;
    for (const path& copy : set_aside_files(file)) {
        const auto note = read_pending_note(copy);
        if (!note) {
            log::error("[CacheConnection] Cannot read which rows \"{}\" still holds: {}", copy.native(),
                       note.error());
            left_out.emplace_back(every_group);
            continue;
        }
        if (!*note)
            continue;
        const Groups& groups = (*note)->groups;
        if (groups.empty()) {
            log::info("[CacheConnection] Everything of \"{}\" is in the cache; removing it", copy.native());
            remove_with_sidecars(copy);
            continue;
        }
        if (!is_prepared) {
            if (auto prepared = initialize_schema(cache); !prepared) {
                log::error("[CacheConnection] Could not prepare the cache for the rows left in \"{}\": {}",
                           copy.native(), prepared.error().display());
                left_out.emplace_back(every_group);
                return left_out;
            }
            is_prepared = true;
        }
        const Groups owed = carry_what_is_owed(copy, **note, cache, key);
        if (owed.empty()) {
            log::info("[CacheConnection] Carried the rows left in \"{}\"; removing it", copy.native());
            remove_with_sidecars(copy);
        } else if (owed != groups) {
            if (auto noted = write_pending_note(copy, {owed, (*note)->removedAccounts}); !noted)
                log::error("[CacheConnection] Could not update the note of \"{}\": {}", copy.native(),
                           noted.error().display());
        }
        for (const std::string& group : owed)
            if (std::ranges::find(left_out, group) == left_out.end())
                left_out.push_back(group);
    }
    return left_out;
}

// Replaces a file that this key doesn't open with the newest copy that it does open, or with an empty cache.
// The file is set aside and kept, since its key may come back: a user may change between two desktops, each
// with a keyring of its own.
Result<Database, CacheError> replace_unreadable(const path& file, const CacheKey& key) {
    log::warn("[CacheConnection] Key mismatch detected - setting database aside and recreating");
    if (const auto copy = TRY(set_aside_database_files(file)))
        log::warn("[CacheConnection] Unreadable database kept at \"{}\"", copy->native());
    if (const auto copy = newest_filled_copy(file, key)) {
        log::warn("[CacheConnection] \"{}\" opens with this key; moving it back", copy->native());
        TRY(take_back(*copy, file));
        // It may have been set aside because it was damaged, so it is checked before anybody uses it.
        (void)replace_file(damage_mark(file), "");
    }
    auto database = TRY(open_with_key(file, key));
    log::info("[CacheConnection] Database recovered successfully");
    return database;
}

bool is_of_another_key(const path& copy, const CacheKey& key) {
    constexpr std::uintmax_t page_size = 4096;
    std::error_code failure;
    const auto size = std::filesystem::file_size(copy, failure);
    if (failure || size == 0 || size % page_size != 0)
        return false; // no encrypted database at all
    const auto database = open_existing_with_key(copy, key);
    return !database && database.error().kind() == CacheError::Kind::Corruption;
}

} // namespace

bool holds_database_of_another_key(const path& file, const CacheKey& key) {
    return std::ranges::any_of(set_aside_files(file),
                               [&](const path& copy) { return is_of_another_key(copy, key); });
}

Result<OpenCache, CacheError> open_device_scoped(const path& file, const CacheKey& key) {
    log::info("[CacheConnection] Opening device-scoped encrypted database at \"{}\"", file.native());
    TRY(finish_interrupted_moves(file, key));
    auto database = open_with_key(file, key);
    const bool replaced = !database;
    if (!database) {
        if (auto damaged = open_damaged(file, key);
            damaged && TRY(read_schema_version(*damaged)) <= SCHEMA_VERSION) {
            // A file that was cut to almost nothing may have lost the vault that an older copy still holds.
            auto saved = salvage_cache(std::move(*damaged), file, key,
                                       newest_copy(file, key, holds_vault).has_value());
            if (saved || saved.error().kind() != CacheError::Kind::Corruption)
                return saved;
            database = Fail(saved.error());
        }
        if (!file_exists(file) || database.error().kind() != CacheError::Kind::Corruption)
            return Fail(database.error());
        log::warn("[CacheConnection] Failed to open database ({}), attempting recovery...",
                  database.error().display());
        database = TRY(replace_unreadable(file, key));
    }
    const auto is_outdated = needs_schema_reset(*database);
    if (is_damaged(*database, file)) {
        auto cache = TRY(salvage_cache(std::move(*database), file, key));
        cache.report.replaced |= replaced;
        return cache;
    }
    if (TRY(is_outdated)) {
        auto cache = TRY(rebuild_cache(std::move(*database), file, key));
        cache.report.replaced = replaced;
        return cache;
    }
    auto left_out = retry_pending_carries(file, *database, key);
    return OpenCache{CacheConnection(std::move(*database)),
                     {.replaced = replaced, .left_out = std::move(left_out)}};
}

} // namespace velith::cache
