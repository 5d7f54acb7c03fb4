/*
 * Stores, loads and deletes the sealed snapshot with which an account opens offline, and keeps the
 * account's row in local_accounts in step. On the way in, the page's JSON is parsed, stripped of
 * its session token and sealed under the user id. On the way out, the row's MAC is checked, the
 * text opened and parsed again, its values compared with the row's columns and the permit
 * verified. Writes that touch both tables run together, so the list of accounts and the sessions
 * agree.
 */
#include "cache/secure_state/offline_sessions.h"

#include "cache/connection/transaction.h"
#include "cache/row_mac/row_kinds.h"
#include "cache/secure_state/local_accounts.h"
#include "utils/json.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::cache {

namespace {

// Sealing and opening must pass the same label and user id, so a change to either string leaves
// stored texts unreadable.
std::string bound_to(std::string_view label, const std::string& user_id) {
    return std::string(label) + user_id;
}

// Follows the three keys down from the top and stops without a change when one is missing or its
// parent isn't an object. The token is blanked and not removed, because the struct it is read into
// has a plain string there.
void strip_session_token(json::Value& snapshot) {
    auto* value = &snapshot;
    for (const auto* key : {"betterAuthSession", "session", "token"})
        if (!value->object() || !(value = value->object()->find(key)))
            return;
    *value = "";
}

// Writes the row by which the account is listed on this device.
Result<void, CacheError> upsert_local_account(Database& database, const CachedDeviceKeys& keys,
                                              LocalAccountRow account,
                                              const std::optional<std::string>& display_name) {
    // An empty name still counts as given and replaces the old one. Without a name, the stored
    // ciphertext and nonce are carried over as a pair, with no need to open them, since the user
    // id they are bound to is the same. An account that is new and has no name keeps both fields
    // at their defaults.
    if (display_name) {
        auto sealed = TRY(seal_text(keys.text_key.as_array(),
                                    bound_to(labels::local_display_name, account.userId), *display_name));
        account.displayNameCiphertext = std::move(sealed.ciphertext);
        account.displayNameNonce = std::move(sealed.nonce);
    } else if (auto known = TRY(explain(
                   "Failed to read local account: {}",
                   read_authenticated_row<LocalAccountRow>(database, "WHERE userId = ?1", account.userId)))) {
        account.displayNameCiphertext = std::move(known->record.displayNameCiphertext);
        account.displayNameNonce = std::move(known->record.displayNameNonce);
    }
    log::debug("[SecureState] Upserting local account: user_id={}, remembered={}, status={}", account.userId,
               account.remembered, account.status);
    TRY(explain("Failed to upsert local account: {}",
                write_authenticated_row(database, row_sql<LocalAccountRow>().upsert, account, keys)));
    return {};
}

// The row repeats these values outside the sealed text, and both copies must agree. If the row
// expires at 2000 but the snapshot at 1000, the error names the expiry. With several differences,
// the first in the list is reported.
Result<void, CacheError> check_against(const OfflineSessionRow& row, const OfflineSessionSnapshot& snapshot) {
    const std::pair<bool, const char*> checks[] = {
        {snapshot.userId == row.userId, "user"},
        {snapshot.expiresAt == row.expiresAt, "expiry"},
        {snapshot.lastRefreshedAt == row.lastRefreshedAt, "refresh timestamp"},
        {snapshot.createdAt == row.createdAt, "creation timestamp"},
    };
    for (const auto& [fits, what] : checks)
        if (!fits)
            return Fail(CacheError::Corruption(fmt::format("Offline snapshot {} mismatch", what)));
    return {};
}

} // namespace

Result<VerifiedOfflineSession, CacheError> parse_snapshot_json(std::string_view text) {
    auto value = json::parse(text);
    if (!value)
        return Fail(CacheError::Corruption("Offline snapshot is not valid JSON: " + value.error()));
    // The token goes before the text is written, so neither the text nor the struct read from it
    // holds one.
    strip_session_token(*value);
    value->sort();
    VerifiedOfflineSession session{json::write(*value), {}};
    // Reading from the text just written, not from the input, makes the struct match what will be
    // sealed.
    auto snapshot = json::read<OfflineSessionSnapshot>(session.text);
    if (!snapshot)
        return Fail(CacheError::Corruption("Invalid offline snapshot JSON: " + snapshot.error()));
    session.snapshot = std::move(*snapshot);
    return session;
}

Result<void, CacheError> store_offline_session_in_conn(Database& database, const CachedDeviceKeys& keys,
                                                       const VerifiedOfflineSession& session,
                                                       std::string_view email,
                                                       const std::optional<std::string>& display_name,
                                                       const Clock& clock) {
    const auto& [text, snapshot] = session;
    const std::string& user_id = snapshot.userId;
    const auto email_hash = email_lookup_hash(keys, email);
    // Sealing happens before the database is touched, so a failure here leaves the old session as
    // it was.
    auto sealed = TRY(seal_text(keys.text_key.as_array(), bound_to(labels::offline_snapshot, user_id), text));
    return take_together(database, [&]() -> Result<void, CacheError> {
        // The account's row is written as a whole, so its flag has to be looked up. A fixed false
        // would make a remembered account lose its mark whenever its offline session is refreshed.
        const auto remembered = TRY(explain(
            "Failed to check remembered session: {}",
            database.row<std::int64_t>("SELECT 1 FROM remembered_sessions WHERE userId = ?1", user_id)));
        const OfflineSessionRow row{user_id,           email_hash,         sealed.ciphertext,
                                    sealed.nonce,      snapshot.expiresAt, snapshot.lastRefreshedAt,
                                    snapshot.createdAt};
        TRY(explain("Failed to upsert offline session: {}",
                    write_authenticated_row(database, row_sql<OfflineSessionRow>().upsert, row, keys)));
        return upsert_local_account(database, keys,
                                    {.userId = user_id,
                                     .emailLookupHash = email_hash,
                                     .lastUsedAt = clock.utc_ms(),
                                     .offlineExpiresAt = snapshot.expiresAt,
                                     .remembered = remembered.has_value(),
                                     .status = "active"},
                                    display_name);
    });
}

// The account stays listed, but without an offline session or expiry. The MAC is renewed last,
// over the changed row; skipping that would make load_local_accounts drop the account as tampered
// with.
Result<void, CacheError> delete_offline_session_in_conn(Database& database, const CachedDeviceKeys& keys,
                                                        const std::string& user_id) {
    return take_together(database, [&]() -> Result<void, CacheError> {
        TRY(explain("Failed to delete offline session: {}",
                    database.execute("DELETE FROM offline_sessions WHERE userId = ?1", user_id)));
        TRY(explain("Failed to update local account: {}",
                    database.execute("UPDATE local_accounts SET offlineExpiresAt = NULL WHERE userId = ?1",
                                     user_id)));
        return recompute_local_account_mac(database, keys, user_id);
    });
}

Result<std::optional<VerifiedOfflineSession>, CacheError>
load_verified_offline_session(Database& database, const CachedDeviceKeys& keys, const std::string& user_id,
                              const std::optional<std::string>& pinned_key, const Clock& clock) {
    const auto stored =
        TRY(explain("Failed to load offline session: {}",
                    read_authenticated_row<OfflineSessionRow>(database, "WHERE userId = ?1", user_id)));
    // No stored session is an empty result, whereas a session that fails a check, or whose permit
    // has expired, is an error. The row is left in place in both of those cases.
    if (!stored)
        return std::nullopt;
    TRY(verify(*stored, keys));
    const auto& row = stored->record;
    // The MAC has been checked by now, so a changed row is refused before its text is opened.
    auto session = TRY(parse_snapshot_json(
        TRY(open_text(keys.text_key.as_array(), bound_to(labels::offline_snapshot, user_id),
                      {row.snapshotCiphertext, row.snapshotNonce}))));
    TRY(check_against(row, session.snapshot));
    // The expected values come from different places. The device id belongs to this device's keys,
    // so a permit issued for another device is refused. The DEK version comes from the snapshot's
    // encryption data, so the permit must fit the wrapped key beside it.
    TRY(verify_offline_permit(session.snapshot.offlinePermit,
                              {.user_id = user_id,
                               .device_id = keys.device_id_text(),
                               .expires_at = row.expiresAt,
                               .dek_version = session.snapshot.encryptionData.dekVersion},
                              pinned_key, clock));
    return session;
}

} // namespace velith::cache
