#pragma once

#include "cache/row_mac/row_kinds.h"

#include <optional>
#include <string>

// The data keys of accounts that open on this device without their password, sealed under session keys that
// lie in the keyring.
namespace velith::cache {

// Replaces the account's earlier session.
Result<void, CacheError> store_remembered_session_in_conn(Database& database, const CachedDeviceKeys& keys,
                                                          const RememberedSessionRecord& session);
Result<void, CacheError> delete_remembered_session_in_conn(Database& database, const CachedDeviceKeys& keys,
                                                           const std::string& user_id);
// Fails when the session was tampered with.
Result<std::optional<RememberedSessionRecord>, CacheError>
load_verified_remembered_session(Database& database, const CachedDeviceKeys& keys,
                                 const std::string& user_id);

} // namespace velith::cache
