#pragma once

#include "cache/files/device_cache.h"

#include <string>
#include <type_traits>
#include <utility>

// How commands reach the rows that the back end keeps in the cache. Failures are texts for the page. Opening
// the cache may wait for the user, so these must not be called under the connection's lock.
namespace velith::cache {

using encryption::CachedDeviceKeys;

// Makes sure that the cache is open.
Result<void, std::string> ensure_cache(DeviceCache& device, const Wait& wait = wait_in_program);

// Runs work(Database&, const CachedDeviceKeys&) while nobody else uses the cache. The work fails with a
// CacheError, or with a Refusal if it has a text of its own for the page.
template <class Work>
auto with_open_store(DeviceCache& device, Work&& work)
    -> Result<typename std::invoke_result_t<Work, Database&, const CachedDeviceKeys&>::value_type,
              std::string> {
    const auto keys = get_device_keys(device.keys);
    if (!keys)
        return Fail(keys.error().user_message());
    return with_cache(device.slot,
                      [&](Database& database) { return std::forward<Work>(work)(database, **keys); });
}

// ensure_cache, then with_open_store. A command that works for one account calls the two itself, checks the
// account in between, and holds the key manager's lock for as long as that account must stay signed in.
template <class Work>
auto with_store(DeviceCache& device, Work&& work)
    -> decltype(with_open_store(device, std::forward<Work>(work))) {
    TRY(ensure_cache(device));
    return with_open_store(device, std::forward<Work>(work));
}

} // namespace velith::cache
