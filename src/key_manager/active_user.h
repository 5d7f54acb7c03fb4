#pragma once

#include "cache/files/device_cache.h"
#include "cache/secure_state/device_state.h"
#include "key_manager/key_manager.h"

// Checks whether an account may become this device's active one, or stop being it. Failures are texts for the
// page.
namespace velith::key_manager {

// For an account whose keys aren't unlocked yet. Accepts any that the device knows, as long as no other one
// is signed in.
Result<void, std::string> validate_pending_pointer(const KeyManager& manager, const std::string& user_id,
                                                   bool is_known);
// For an account whose keys are unlocked. Accepts only the signed-in one.
Result<void, std::string> validate_active_user_for_pointer_update(const KeyManager& manager,
                                                                  const std::string& user_id);
Result<void, std::string> cache_set_active_user_verified(KeyManagerState& keys, cache::DeviceCache& device,
                                                         const std::string& user_id);

Result<void, std::string> check_removable(const KeyManager& manager, const cache::DeviceState& state,
                                          const std::string& user_id);

} // namespace velith::key_manager
