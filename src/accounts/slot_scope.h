#pragma once

#include "cache/connection/database.h"
#include "cache/encryption/device_keys.h"
#include "keychain/account_slot.h"
#include "shell/app.h"

#include <string>

// Where an account's secrets are in the keyring, by what this device has recorded of the account.
namespace velith::accounts {

keychain::CurrentServers current_servers(const shell::App& app);

// May open the cache, so it must not be called under the connection's lock. A failure is a text for the page.
Result<keychain::SlotScope, std::string> slot_scope_for_user(const shell::App& app,
                                                             const std::string& user_id);

// Like slot_scope_for_user, for a caller that already has the cache's database.
Result<keychain::SlotScope, CacheError> slot_scope_in(cache::Database& database,
                                                      const cache::encryption::CachedDeviceKeys& keys,
                                                      keychain::CurrentServers current,
                                                      const std::string& user_id);

} // namespace velith::accounts
