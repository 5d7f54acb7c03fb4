#pragma once

#include "cache/row_mac/authenticated_rows.h"
#include "cache/secure_state/offline_permit.h"
#include "utils/json_text.h"

#include <optional>
#include <string>

// What the page needs to open an account without its server, as the page's own JSON, sealed under a device
// key.
namespace velith::cache {

struct OfflineSnapshotSession {
    std::string token; // empty: tokens lie in the keyring alone
    std::int64_t expiresAt = 0;
};
BOOST_DESCRIBE_STRUCT(OfflineSnapshotSession, (), (token, expiresAt))

struct OfflineSnapshotBetterAuthSession {
    JsonText user;
    OfflineSnapshotSession session;
};
BOOST_DESCRIBE_STRUCT(OfflineSnapshotBetterAuthSession, (), (user, session))

struct OfflineSnapshotEncryptionData {
    std::string encryptedDek;
    std::string dekNonce;
    std::string argon2Salt;
    JsonText argon2Params;
    std::int32_t dekVersion = 0;
    std::optional<std::string> encryptedSigningKey;
    std::optional<std::string> signingKeyNonce;
    std::optional<std::string> signingPublicKey;
};
BOOST_DESCRIBE_STRUCT(OfflineSnapshotEncryptionData, (),
                      (encryptedDek, dekNonce, argon2Salt, argon2Params, dekVersion, encryptedSigningKey,
                       signingKeyNonce, signingPublicKey))

struct OfflineSnapshotStatus {
    bool needsRecovery = false;
    bool needsSetup = false;
    std::int32_t setupDekVersion = 0;
};
BOOST_DESCRIBE_STRUCT(OfflineSnapshotStatus, (), (needsRecovery, needsSetup, setupDekVersion))

struct OfflineSessionSnapshot {
    std::int32_t version = 0; // of the page's format
    std::string userId;
    std::string email;
    std::int64_t createdAt = 0; // in milliseconds since 1970, as are the next
    std::int64_t lastRefreshedAt = 0;
    std::int64_t expiresAt = 0;
    OfflineSnapshotBetterAuthSession betterAuthSession;
    OfflineSnapshotEncryptionData encryptionData;
    OfflineSnapshotStatus status;
    OfflinePermitRecord offlinePermit;
};
BOOST_DESCRIBE_STRUCT(OfflineSessionSnapshot, (),
                      (version, userId, email, createdAt, lastRefreshedAt, expiresAt, betterAuthSession,
                       encryptionData, status, offlinePermit))

struct VerifiedOfflineSession {
    std::string text; // the snapshot's JSON, compact and with sorted members
    OfflineSessionSnapshot snapshot;
};

// Reads what the page gives, and leaves out the session token.
Result<VerifiedOfflineSession, CacheError> parse_snapshot_json(std::string_view text);

// Replaces the account's offline session and records the account on this device. Without a display name the
// old one is kept. The caller has verified the permit.
Result<void, CacheError> store_offline_session_in_conn(Database& database, const CachedDeviceKeys& keys,
                                                       const VerifiedOfflineSession& session,
                                                       std::string_view email,
                                                       const std::optional<std::string>& display_name,
                                                       const Clock& clock = system_time());
Result<void, CacheError> delete_offline_session_in_conn(Database& database, const CachedDeviceKeys& keys,
                                                        const std::string& user_id);
// Fails when the session was tampered with or its permit doesn't hold: see verify_offline_permit.
Result<std::optional<VerifiedOfflineSession>, CacheError>
load_verified_offline_session(Database& database, const CachedDeviceKeys& keys, const std::string& user_id,
                              const std::optional<std::string>& pinned_key,
                              const Clock& clock = system_time());

} // namespace velith::cache
