/*
 * Builds the keychain slot scope of an account from the app's current servers and the server
 * recorded for that account. One function opens the device store itself, the other works inside a
 * store call already under way.
 */
#include "accounts/slot_scope.h"

#include "cache/account_registry/registry.h"
#include "cache/store/store.h"
#include "settings/local_settings.h"

namespace velith::accounts {

keychain::CurrentServers current_servers(const shell::App& app) {
    return {app.paths().identifier, local_settings::read_configured_selfhosted_url(app)};
}

// For callers without an open database. A failed lookup returns before the settings are read.
Result<keychain::SlotScope, std::string> slot_scope_for_user(const shell::App& app,
                                                             const std::string& user_id) {
    auto account = TRY(cache::with_store(*app.state<cache::DeviceCache>(),
                                         [&](cache::Database& database, const cache::CachedDeviceKeys& keys) {
                                             return cache::account_server(database, keys, user_id);
                                         }));
    return keychain::SlotScope{current_servers(app), std::move(account)};
}

// For callers already inside with_store, who pass in the current servers, since no app is at hand
// here.
Result<keychain::SlotScope, CacheError> slot_scope_in(cache::Database& database,
                                                      const cache::encryption::CachedDeviceKeys& keys,
                                                      keychain::CurrentServers current,
                                                      const std::string& user_id) {
    return keychain::SlotScope{std::move(current), TRY(cache::account_server(database, keys, user_id))};
}

} // namespace velith::accounts
