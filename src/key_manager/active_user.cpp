#include "key_manager/active_user.h"

#include "cache/store/store.h"
#include "utils/log.h"

namespace velith::key_manager {

Result<void, std::string> validate_pending_pointer(const KeyManager& manager, const std::string& user_id,
                                                   bool is_known) {
    if (manager.session() && manager.session()->user_id != user_id)
        return Fail(std::string("Another account is unlocked; suspend it first"));
    if (!is_known)
        return Fail(std::string("Unknown account"));
    return {};
}

Result<void, std::string> validate_active_user_for_pointer_update(const KeyManager& manager,
                                                                  const std::string& user_id) {
    TRY(manager.require_session());
    if (manager.session()->user_id != user_id)
        return Fail(std::string("Active pointer update rejected due to user mismatch"));
    return {};
}

Result<void, std::string> cache_set_active_user_verified(KeyManagerState& keys, cache::DeviceCache& device,
                                                         const std::string& user_id) {
    log::info("[SecureState] cache_set_active_user_verified called for user_id={}", user_id);
    TRY(cache::ensure_cache(device));
    const auto manager = keys.lock();
    if (auto valid = validate_active_user_for_pointer_update(*manager, user_id); !valid) {
        log::warn("[SecureState] Active pointer update REJECTED: km_user={} != requested_user={}",
                  manager->session() ? manager->session()->user_id : "<none>", user_id);
        return valid;
    }
    return cache::with_open_store(device,
                                  [&](cache::Database& database, const cache::CachedDeviceKeys& device_keys) {
                                      return cache::upsert_device_state(database, device_keys, user_id);
                                  });
}

Result<void, std::string> check_removable(const KeyManager& manager, const cache::DeviceState& state,
                                          const std::string& user_id) {
    if (state.tampered)
        return Fail(std::string("Active account pointer failed verification; not removing"));
    if ((manager.session() && manager.session()->user_id == user_id) || state.activeUserId == user_id)
        return Fail(std::string("The active account cannot be removed; sign out instead"));
    return {};
}

} // namespace velith::key_manager
