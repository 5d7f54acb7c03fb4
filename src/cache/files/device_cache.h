#pragma once

#include "cache/connection/connection.h"
#include "utils/json.h"

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <string>

namespace velith::cache {

enum class CacheStatus : std::uint8_t {
    ready,
    recovered_from_reset, // what only this device held may be missing
    degraded,             // there is no cache; the next call tries again
};

// The device's cache with its keys and locks. The cache is closed until it is first needed.
struct DeviceCache {
    // load_seed gets the seed of the device's keys from the keyring.
    DeviceCache(encryption::DeviceKeySlot::LoadSeed load_seed, std::filesystem::path folder)
        : keys(std::move(load_seed)), folder(std::move(folder)) {}

    std::filesystem::path file() const { return folder / "cache.db"; }

    // While it isn't set, a missing database isn't replaced by an empty one if this device has had accounts.
    // Set once they have all been removed.
    std::atomic<bool> begins_anew = false;
    CacheSlot slot;
    CacheOpenLock opening;
    encryption::DeviceKeySlot keys;
    std::filesystem::path folder;
};

using Wait = std::function<void(std::chrono::milliseconds)>;
void wait_in_program(std::chrono::milliseconds time); // returns early when the program ends

// Opens the cache and publishes it in the slot, or reports how it was opened before. The keyring may ask the
// user meanwhile. A failure is a text for the page, and changes nothing.
Result<CacheStatus, std::string> cache_init_device(DeviceCache& device, const Wait& wait = wait_in_program);

// For somebody whose database is missing and won't come back: the cache then opens with an empty one.
void begin_anew(DeviceCache& device);

} // namespace velith::cache

template <>
inline constexpr auto velith::json::words<velith::cache::CacheStatus> =
    std::to_array<velith::json::Word<velith::cache::CacheStatus>>({
        {velith::cache::CacheStatus::ready, "ready"},
        {velith::cache::CacheStatus::recovered_from_reset, "recovered_from_reset"},
        {velith::cache::CacheStatus::degraded, "degraded"},
    });
