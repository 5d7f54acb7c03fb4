#pragma once

#include "cache/row_mac/authenticated_rows.h"
#include "crypto/key_hierarchy.h"
#include "crypto/signing.h"
#include "error/refusal.h"

#include <boost/describe/class.hpp>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace velith::cache {

// The wrapped keys of a local vault. No server has a copy: if this row is lost, so is the vault.
struct LocalVaultRecord {
    std::string userId;
    std::optional<std::string> displayName;
    crypto::LocalVaultWrap wrap;
    std::int32_t dekVersion = 0;
    Bytes recoveryBlob; // the data key under the recovery key
    crypto::Nonce recoveryNonce{};
    bool recoveryConfirmed = false; // the user has confirmed that the recovery key is saved
    crypto::SigningKeyPair signing;
    std::int64_t createdAt = 0; // in milliseconds since 1970, as is the next
    std::int64_t updatedAt = 0;
};

// What the page is told about a local vault.
struct LocalVaultSummary {
    std::string userId;
    std::optional<std::string> displayName;
    bool hasPassword = false;
    bool recoveryConfirmed = false;
    std::int64_t createdAt = 0;
    std::int64_t updatedAt = 0;
};
BOOST_DESCRIBE_STRUCT(LocalVaultSummary, (),
                      (userId, displayName, hasPassword, recoveryConfirmed, createdAt, updatedAt))

} // namespace velith::cache

namespace velith::cache::local_vault {

// Nothing when the account has no local vault on this device. A row that was tampered with fails.
Result<std::optional<LocalVaultRecord>, CacheError> load(Database& database, const CachedDeviceKeys& keys,
                                                         const std::string& user_id);

// An account has one vault: a second one fails, and the first stays.
Result<void, CacheError> insert(Database& database, const CachedDeviceKeys& keys,
                                const LocalVaultRecord& record);

// Changes the vault and gives it as it is now, or nothing when there is none. When the change refuses,
// nothing is written.
using Change = std::function<Result<void, std::string>(LocalVaultRecord&)>;
Result<std::optional<LocalVaultRecord>, Refusal> modify(Database& database, const CachedDeviceKeys& keys,
                                                        const std::string& user_id, const Change& change,
                                                        std::int64_t now);

// Puts in the data key as it is wrapped after a change of the password. Fails if the vault's wrap isn't
// `expected` any more: then another change came first.
Result<void, std::string> replace_wrap(LocalVaultRecord& record, const crypto::LocalVaultWrap& expected,
                                       crypto::LocalVaultWrap replacement);

// The oldest first. A damaged row hides its own vault and no other.
Result<std::vector<LocalVaultSummary>, CacheError> list_with_keys(Database& database,
                                                                  const CachedDeviceKeys& keys);

} // namespace velith::cache::local_vault
