#pragma once

#include "cache/files/device_cache.h"

#include <string>
#include <type_traits>
#include <utility>

// The one way for commands to the rows that the back end keeps in the cache. Failures are texts for the page.
// Opening the cache may wait for the user: nobody comes here from inside the connection's lock.
namespace velith::cache {

using encryption::CachedDeviceKeys;

Result<void, std::string> ensure_cache(DeviceCache& device, const Wait& wait = wait_in_program);

// Runs work(Database&, const CachedDeviceKeys&) while nobody else uses the cache. It fails with a CacheError,
// or with a Refusal where it has a text of its own.
//
// admit() is asked before, once the cache is open. What it gives is held until the work is done: the lock of
// whatever must not change meanwhile.
template <class Admit, class Work>
auto with_store(DeviceCache& device, Admit&& admit, Work&& work)
    -> Result<typename std::invoke_result_t<Work, Database&, const CachedDeviceKeys&>::value_type,
              std::string> {
    TRY(ensure_cache(device));
    [[maybe_unused]] const auto admitted = TRY(std::forward<Admit>(admit)());
    const auto keys = get_device_keys(device.keys);
    if (!keys)
        return Fail(keys.error().user_message());
    return with_cache(device.slot,
                      [&](Database& database) { return std::forward<Work>(work)(database, **keys); });
}

template <class Work>
auto with_store(DeviceCache& device, Work&& work) {
    return with_store(device, [] { return Result<std::monostate, std::string>(); }, std::forward<Work>(work));
}

} // namespace velith::cache
