#pragma once

#include "cache/account_registry/registry.h"

#include <vector>

namespace velith::cache {

// An account on this device, with the number of its changes and entries that no server has.
struct AccountEntry {
    std::string userId;
    std::optional<AccountProfile> profile;
    std::optional<std::string> serverMode; // "local" for a vault without a server
    std::optional<std::string> authOrigin;
    std::optional<std::string> selfHostedUrl;
    bool remembered = false; // opens without its password
    bool hasOfflineSession = false;
    std::optional<std::int64_t> offlineExpiresAt;
    bool isActive = false;
    std::int64_t pendingChanges = 0; // not sent yet
    std::int64_t refusedChanges = 0; // by the server
    std::int64_t parkedCopies = 0;   // of entries that conflicted in a sync
    std::int64_t deviceOnlyEntries = 0;
    std::optional<std::string> personalSyncMode; // "synced" or "device"
    std::optional<std::int64_t> updatedAt;
};
BOOST_DESCRIBE_STRUCT(AccountEntry, (),
                      (userId, profile, serverMode, authOrigin, selfHostedUrl, remembered, hasOfflineSession,
                       offlineExpiresAt, isActive, pendingChanges, refusedChanges, parkedCopies,
                       deviceOnlyEntries, personalSyncMode, updatedAt))

// Each account once: first those with an offline session, then those that signed in, then the vaults of this
// device.
Result<std::vector<AccountEntry>, CacheError>
list_accounts_in_conn(Database& database, const CachedDeviceKeys& keys,
                      const std::optional<std::string>& active_user_id);

// True if the account is on this device already or may be added: a device holds two accounts at most.
Result<bool, CacheError> has_room_for(Database& database, const CachedDeviceKeys& keys,
                                      const std::string& user_id);

} // namespace velith::cache
