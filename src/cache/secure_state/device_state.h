#pragma once

#include "cache/row_mac/authenticated_rows.h"
#include "utils/clock.h"

#include <optional>
#include <string>

// Which account is active on this device. The keyring keeps the revision of the last write, so an edited
// cache or an older copy of it is detected.
namespace velith::cache {

struct DeviceState {
    std::optional<std::string> activeUserId;
    bool tampered = false; // if true, no account counts as active
};

Result<DeviceState, CacheError> load_device_state(Database& database, const CachedDeviceKeys& keys);

// Writes a valid state, also over one that was tampered with.
Result<void, CacheError> upsert_device_state(Database& database, const CachedDeviceKeys& keys,
                                             const std::optional<std::string>& active_user_id,
                                             const Clock& clock = system_time());

// For a device whose cache has been deleted with its last account: it counts as new again.
void forget_device_state();

} // namespace velith::cache
