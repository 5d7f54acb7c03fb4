#pragma once

#include "cache/connection/connection.h"
#include "utils/json.h"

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

// What the program keeps of the device's cache as long as it runs.
struct DeviceCache {
    CacheSlot& slot;
    CacheOpenLock& opening;
    encryption::DeviceKeySlot& keys;
    std::filesystem::path folder;
};

using Wait = std::function<void(std::chrono::milliseconds)>;

// Opens the cache and gives it to everybody, or tells how it was opened before. The keyring may ask the user
// meanwhile. A failure is a text for the page, and changes nothing.
Result<CacheStatus, std::string> cache_init_device(const DeviceCache& cache, const Wait& wait);

} // namespace velith::cache

template <>
inline constexpr auto velith::json::words<velith::cache::CacheStatus> =
    std::to_array<velith::json::Word<velith::cache::CacheStatus>>({
        {velith::cache::CacheStatus::ready, "ready"},
        {velith::cache::CacheStatus::recovered_from_reset, "recovered_from_reset"},
        {velith::cache::CacheStatus::degraded, "degraded"},
    });
