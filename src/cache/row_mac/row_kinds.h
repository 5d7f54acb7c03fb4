/*
 * Declares the row types that the templates for authenticated rows turn into SQL, bound parameters
 * and MAC input. Each struct names its table, MAC label and key in `table`, and its describe list
 * supplies the columns. A member's name is therefore its column's name, and its type decides how
 * it is read and how it enters the MAC.
 */
#pragma once

#include "cache/row_mac/authenticated_rows.h"

#include <boost/describe/class.hpp>

// The stored rows about this device's accounts. If a label or the order of the members changes, the MACs of
// existing rows no longer verify.
namespace velith::cache {

struct DeviceStateRow {
    static constexpr MacTable table{"device_state", "device-state-v1", &DeviceRootKeys::device_state_mac_key};

    // An absent id enters the MAC as a single 0 byte, an empty one as a 1 and a length of 0, so
    // one can't pass for the other.
    std::optional<std::string> activeUserId;
    std::int64_t updatedAt = 0;
    std::int64_t revision = 0;
};
// This list, not the declarations above, sets the order of columns, placeholders and MAC fields. A
// member left out of it would be neither stored nor covered by the MAC.
BOOST_DESCRIBE_STRUCT(DeviceStateRow, (), (activeUserId, updatedAt, revision))

struct LocalAccountRow {
    // Shares its MAC key with account_registry and local_vault. The differing labels keep a MAC
    // made for one table from fitting a row of another.
    static constexpr MacTable table{"local_accounts", "local-account-v1", &DeviceRootKeys::account_mac_key};

    std::string userId;
    std::string emailLookupHash;
    std::optional<std::string> displayNameCiphertext;
    std::optional<std::string> displayNameNonce;
    std::int64_t lastUsedAt = 0;
    std::optional<std::int64_t> offlineExpiresAt;
    bool remembered = false;
    std::string status;
};
BOOST_DESCRIBE_STRUCT(LocalAccountRow, (),
                      (userId, emailLookupHash, displayNameCiphertext, displayNameNonce, lastUsedAt,
                       offlineExpiresAt, remembered, status))

struct RememberedSessionRecord {
    static constexpr MacTable table{"remembered_sessions", "remembered-session-v1",
                                    &DeviceRootKeys::remembered_session_mac_key};

    std::string userId;
    std::string encryptedDekLocal;
    std::string sekNonce;
    // Goes into the MAC input as its declared type, so even a change of the integer's width can
    // invalidate stored rows.
    std::int32_t dekVersion = 0;
    std::int64_t createdAt = 0;
};
BOOST_DESCRIBE_STRUCT(RememberedSessionRecord, (),
                      (userId, encryptedDekLocal, sekNonce, dekVersion, createdAt))

struct OfflineSessionRow {
    static constexpr MacTable table{"offline_sessions", "offline-session-v1",
                                    &DeviceRootKeys::offline_session_mac_key};

    std::string userId;
    std::string emailLookupHash;
    std::string snapshotCiphertext;
    std::string snapshotNonce;
    std::int64_t expiresAt = 0;
    std::int64_t lastRefreshedAt = 0;
    std::int64_t createdAt = 0;
};
BOOST_DESCRIBE_STRUCT(OfflineSessionRow, (),
                      (userId, emailLookupHash, snapshotCiphertext, snapshotNonce, expiresAt, lastRefreshedAt,
                       createdAt))

struct AccountRegistryRow {
    static constexpr MacTable table{"account_registry", "account-registry-v1",
                                    &DeviceRootKeys::account_mac_key};

    std::string userId;
    std::string authOrigin;
    std::string serverMode;
    std::optional<std::string> selfHostedUrl;
    std::optional<std::string> profileCiphertext;
    std::optional<std::string> profileNonce;
    std::int64_t updatedAt = 0;
};
BOOST_DESCRIBE_STRUCT(AccountRegistryRow, (),
                      (userId, authOrigin, serverMode, selfHostedUrl, profileCiphertext, profileNonce,
                       updatedAt))

struct LocalVaultRow {
    static constexpr MacTable table{"local_vault", "local-vault-v1", &DeviceRootKeys::account_mac_key};

    std::string userId;
    // Set together or not at all; open_display_name refuses a row with only one of them.
    std::optional<std::string> displayNameCiphertext;
    std::optional<std::string> displayNameNonce;
    std::string encryptedDek;
    std::string dekNonce;
    std::string kdfSalt;
    // These are wider than the 32-bit cost fields of the wrap, so read_wrap checks their range.
    // All three are 0, with an empty kdfSalt, when the vault has no password.
    std::int64_t kdfMemoryKib = 0;
    std::int64_t kdfIterations = 0;
    std::int64_t kdfParallelism = 0;
    std::int64_t dekVersion = 0;
    std::string recoveryBlob;
    std::string recoveryNonce;
    bool recoveryConfirmed = false;
    std::string signingPublicKey;
    std::string encryptedSigningKey;
    std::string signingKeyNonce;
    std::int64_t createdAt = 0;
    std::int64_t updatedAt = 0;
};
BOOST_DESCRIBE_STRUCT(LocalVaultRow, (),
                      (userId, displayNameCiphertext, displayNameNonce, encryptedDek, dekNonce, kdfSalt,
                       kdfMemoryKib, kdfIterations, kdfParallelism, dekVersion, recoveryBlob, recoveryNonce,
                       recoveryConfirmed, signingPublicKey, encryptedSigningKey, signingKeyNonce, createdAt,
                       updatedAt))

namespace labels {

// The prefix of an e-mail address in the keyed hash by which its account is looked up.
inline constexpr std::string_view email_lookup = "email-lookup-v1";

// The additional data of sealed columns; the user id is appended.
inline constexpr std::string_view offline_snapshot = "offline-snap-v1:";
// For the user id "u1" the additional data is "local-display-name-v1:u1". Names already sealed no
// longer open if this text changes.
inline constexpr std::string_view local_display_name = "local-display-name-v1:";
inline constexpr std::string_view account_profile = "account-profile-v1:";
inline constexpr std::string_view vault_display_name = "vault-displayname-v1";

} // namespace labels

} // namespace velith::cache
