#pragma once

#include "cache/files/device_cache.h"
#include "error/refusal.h"

#include <cstdint>
#include <optional>
#include <string>

// The highest version of each account's data key that this device has opened. A server that offers a lower
// one is refused, since that may be a rollback attack.
namespace velith::key_manager::dek_floor {

// The recorded version. Nothing when there is none, or none that can be read.
std::optional<std::int64_t> read(cache::DeviceCache& device, const std::string& user_id);
// Records the version, unless a higher one is recorded. A failure is only logged, since the account is open
// already.
void record(cache::DeviceCache& device, const std::string& user_id, std::int32_t dek_version);

Result<void, Refusal> check(std::optional<std::int64_t> floor, std::int32_t offered);

} // namespace velith::key_manager::dek_floor
