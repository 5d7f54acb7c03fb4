#pragma once

#include "cache/row_mac/authenticated_rows.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The accounts that this device can open without their server.
namespace velith::cache {

struct LocalAccountSummary {
    std::string userId;
    bool hasOfflineSession = false; // also when it has expired
    std::optional<std::int64_t> offlineExpiresAt;
    bool remembered = false;
    std::string status;
};
BOOST_DESCRIBE_STRUCT(LocalAccountSummary, (),
                      (userId, hasOfflineSession, offlineExpiresAt, remembered, status))

// The keyed hash by which an account is found, so that its address needn't be stored.
std::string email_lookup_hash(const CachedDeviceKeys& keys, std::string_view email);

// The most recently used first. Rows that were tampered with are left out.
Result<std::vector<LocalAccountSummary>, CacheError> load_local_accounts(Database& database,
                                                                         const CachedDeviceKeys& keys);

// Fails when the account was tampered with.
Result<std::optional<std::string>, CacheError>
lookup_user_id_by_email(Database& database, const CachedDeviceKeys& keys, std::string_view email);

// Call it after changing single columns of the account's row.
Result<void, CacheError> recompute_local_account_mac(Database& database, const CachedDeviceKeys& keys,
                                                     const std::string& user_id);

} // namespace velith::cache
