#pragma once

#include "cache/files/device_cache.h"
#include "key_manager/key_manager.h"

namespace velith::accounts {

// Removes the device's cache, and answers true. It removes only the given account's rows, and answers false,
// if another account needs the cache, or if a database that only another keyring's key opens lies beside it.
// Failures are texts for the page.
Result<bool, std::string> cache_wipe_local_data(key_manager::KeyManagerState& keys,
                                                cache::DeviceCache& device,
                                                const std::optional<std::string>& user_id);

} // namespace velith::accounts
