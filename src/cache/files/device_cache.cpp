/*
 * Opens the device's cache database, with retries, and puts the connection into a slot once it is
 * prepared. A lock lets one opening run at a time, and the slot is looked at both before and after
 * taking it. An error of the kind Corruption leads to setting the file aside and creating a new
 * one; after other opening errors the file stays where it is and the status is degraded. A lost
 * database stops the opening until begin_anew has been called.
 */
#include "cache/files/device_cache.h"

#include "cache/files/open.h"
#include "cache/files/set_aside.h"
#include "cache/schema/write_guards.h"
#include "keychain/keychain.h"
#include "utils/log.h"
#include "utils/tasks.h"

#include <fmt/format.h>

namespace velith::cache {

namespace {

using namespace std::chrono_literals;

// The length is also the number of attempts. The first runs at once, the second 1000 ms after the
// first has failed, the third 2000 ms after the second.
constexpr std::chrono::milliseconds waits_before_attempts[] = {0ms, 1000ms, 2000ms};

// A cache that was rebuilt with nothing left out still counts as ready.
CacheStatus status_of(const CacheOpenReport& report) {
    return report.replaced || !report.left_out.empty() ? CacheStatus::recovered_from_reset
                                                       : CacheStatus::ready;
}

// The status comes from the stored report, so later calls get the same answer as the one that
// opened the cache.
std::optional<CacheStatus> status_when_open(CacheSlot& slot) {
    const auto open = slot.read();
    if (!*open)
        return std::nullopt;
    log::info("[CacheCommands] Cache already initialized");
    return status_of((*open)->report);
}

// An empty file counts as missing. Another failure, such as denied access, does not, since the
// file may well be there.
bool is_missing(const std::filesystem::path& file) {
    std::error_code failure;
    const auto size = std::filesystem::file_size(file, failure);
    return failure ? failure == std::errc::no_such_file_or_directory : size == 0;
}

// Whether this device has had accounts, and their database is gone with all its copies. An empty one in its
// place would greet the person as a new one, and SQLite would delete the log that the lost one has left.
bool has_lost_database(const std::filesystem::path& file) {
    if (!is_missing(file) || has_substitute(file))
        return false;
    // Without a vault, or a revision in it, nothing tells of earlier accounts, and the opening may
    // go on.
    const auto vault = keychain::read_vault();
    return vault && vault->device_state_revision;
}

// Installs the triggers that guard the cache before anybody else can use the connection.
Result<CacheStatus, std::string> finalize_cache_init(OpenCache cache, CacheSlot& slot) {
    // Taken before the cache is moved into the slot.
    const CacheStatus status = status_of(cache.report);
    if (status == CacheStatus::recovered_from_reset)
        log::warn("[CacheCommands] cache_init: the cache does not hold everything it held before: "
                  "CacheOpenReport {{ replaced: {}, rebuilt: {}, left_out: [{}] }}",
                  cache.report.replaced, cache.report.rebuilt, fmt::join(cache.report.left_out, ", "));
    // On failure the slot stays empty and the cache is dropped with the argument, so that the
    // caller can open the file again.
    if (auto prepared = cache.connection.with_connection(prepare_cache_connection); !prepared) {
        const bool is_damaged = prepared.error().kind() == CacheError::Kind::Damaged;
        return Fail(fmt::format("Failed to initialize schema: {}{}",
                                is_damaged ? "the database is damaged: " : "", prepared.error().display()));
    }
    slot.write()->emplace(std::move(cache));
    log::info("[CacheCommands] Cache initialized successfully");
    return status;
}

// Retries after an error of any kind. When the last attempt fails, its error is returned, and the
// caller decides by its kind.
Result<OpenCache, CacheError> open_with_timeout(const std::filesystem::path& file, const CacheKey& key,
                                                const Wait& wait) {
    auto cache = open_device_scoped(file, key);
    for (int attempt = 1; !cache; ++attempt) {
        const std::string reason = cache.error().display();
        log::warn("[CacheCommands] cache_init: attempt {} failed: {}", attempt, reason);
        if (attempt == std::ssize(waits_before_attempts))
            break;
        const auto pause = waits_before_attempts[attempt];
        log::warn("[CacheCommands] cache_init: attempt {} failed ({}), retrying in {}ms...", attempt, reason,
                  pause.count());
        wait(pause);
        cache = open_device_scoped(file, key);
    }
    return cache;
}

// A failure to set the files aside is logged, and the opening is tried all the same.
Result<OpenCache, CacheError> start_over(const std::filesystem::path& file, const CacheKey& key) {
    if (const auto copy = set_aside_database_files(file); !copy)
        log::error("[CacheCommands] cache_init: failed to set cache files aside: {}", copy.error().display());
    else if (*copy)
        log::warn("[CacheCommands] cache_init: old cache kept at \"{}\"", (*copy)->native());
    auto cache = TRY(open_device_scoped(file, key));
    log::warn("[CacheCommands] cache_init: recovered from reset, full sync required");
    // Makes status_of report recovered_from_reset, even if nothing is listed as left out.
    cache.report.replaced = true;
    return cache;
}

} // namespace

void wait_in_program(std::chrono::milliseconds time) {
    tasks::wait_for(tasks::program_end(), time);
}

// Gives an error text when the folder, the keys, a lost database or the preparation stands in the
// way, and degraded when the file can't be opened. In both cases the slot stays empty, so a later
// call starts from the beginning.
Result<CacheStatus, std::string> cache_init_device(DeviceCache& device, const Wait& wait) {
    log::info("[CacheCommands] Initializing device-scoped cache");
    if (const auto status = status_when_open(device.slot))
        return *status;
    // Held to the end, through the waits between attempts too. Another caller may have filled the
    // slot in the meantime, hence the second look.
    const auto opening = device.opening.lock();
    if (const auto status = status_when_open(device.slot))
        return *status;

    std::error_code failure;
    // A folder that exists already is no failure.
    std::filesystem::create_directories(device.folder, failure);
    if (failure)
        return Fail("Failed to create app data dir: " + failure.message());
    const auto keys = get_device_keys(device.keys);
    if (!keys)
        return Fail(keys.error().user_message());
    // Refers into the object that keys holds, which lives until the return.
    const CacheKey& key = (*keys)->cache_key;
    const auto file = device.file();
    // Has to come before the opening, which could put an empty database in the lost one's place.
    if (!device.begins_anew && has_lost_database(file))
        return Fail(std::string("velith's data is missing from this device."));

    auto cache = open_with_timeout(file, key, wait);
    if (!cache && cache.error().kind() != CacheError::Kind::Corruption) {
        // A full disk or a locked file is a passing trouble, and the file may hold the only copy of a vault.
        log::error("[CacheCommands] cache_init: the cache could not be opened ({}); leaving it in place — "
                   "entering degraded mode",
                   cache.error().display());
        return CacheStatus::degraded;
    }
    if (!cache) {
        log::warn("[CacheCommands] cache_init: all retries failed ({}), attempting set aside + recreate",
                  cache.error().display());
        cache = start_over(file, key);
    }
    if (!cache) {
        log::error(
            "[CacheCommands] cache_init: set aside + recreate also failed: {} — entering degraded mode",
            cache.error().display());
        log::error("[CacheCommands] cache_init: entering DEGRADED MODE (no offline cache)");
        return CacheStatus::degraded;
    }
    // If this fails and the file bears a damage mark, one more opening follows. Should that
    // opening fail, the first error is the one returned.
    auto status = finalize_cache_init(std::move(*cache), device.slot);
    // The damage has just shown. Opened anew, the cache keeps what can still be read.
    if (!status && file_exists(damage_mark(file)))
        if (auto saved = open_device_scoped(file, key))
            status = finalize_cache_init(std::move(*saved), device.slot);
    return status;
}

// Waits for a running opening to end. The flag then lets later calls of cache_init_device pass the
// check for a lost database.
void begin_anew(DeviceCache& device) {
    const auto opening = device.opening.lock();
    // Done before the flag is set, while no opening can yet create a new database beside the old
    // log.
    if (is_missing(device.file()))
        keep_lost_log(device.file());
    device.begins_anew = true;
}

} // namespace velith::cache
