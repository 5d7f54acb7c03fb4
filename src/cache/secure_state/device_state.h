#pragma once

#include "cache/row_code/coded_rows.h"
#include "utils/clock.h"

#include <optional>
#include <string>

// Which account is active on this device. The keyring keeps the number of the last writing: who puts an older
// copy of the cache in place, or edits it, is found out.
namespace velith::cache {

struct DeviceState {
    std::optional<std::string> activeUserId;
    bool tampered = false; // then nobody is active
};

Result<DeviceState, CacheError> load_device_state(Database& database, const CachedDeviceKeys& keys);

// Whatever was there before, the state is good again afterwards.
Result<void, CacheError> upsert_device_state(Database& database, const CachedDeviceKeys& keys,
                                             const std::optional<std::string>& active_user_id,
                                             const Clock& clock = system_time());

} // namespace velith::cache
