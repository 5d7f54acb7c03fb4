/*
 * Lists the accounts known on this device, finds one by its email and renews a row's MAC after a
 * change. Reads check the MAC before they hand out a row's values. The list drops a row that
 * fails, while the lookup returns an error. Code that changes single columns must renew the MAC,
 * or the account vanishes from the list.
 */
#include "cache/secure_state/local_accounts.h"

#include "cache/row_mac/row_kinds.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::cache {

std::string email_lookup_hash(const CachedDeviceKeys& keys, std::string_view email) {
    // Storing and looking up both go through this function, so case and surrounding blanks don't
    // matter. Changing this clean-up would leave the hashes already stored unfindable.
    return compute_mac(keys.account_mac_key.as_array(), labels::email_lookup,
                       as_bytes(text::ascii_lower(text::trim(email))));
}

Result<std::vector<LocalAccountSummary>, CacheError> load_local_accounts(Database& database,
                                                                         const CachedDeviceKeys& keys) {
    auto query =
        TRY(explain("Failed to prepare local account query: {}",
                    database.prepare(row_sql<LocalAccountRow>().select + "ORDER BY lastUsedAt DESC")));
    std::vector<LocalAccountSummary> accounts;
    for (auto& row :
         TRY(explain("Failed to read local accounts: {}", authenticated_rows_of<LocalAccountRow>(query)))) {
        auto& account = row.record;
        if (!verify(row, keys)) {
            log::warn(
                "[SecureState] Local account MAC verification failed for user_id={} — skipping (tampered)",
                account.userId);
            continue;
        }
        // This checks only that a session row exists; its MAC and permit are checked when the
        // session is loaded. It must run before the user id is moved out below.
        const auto offline_session = TRY(explain(
            "Failed to check offline session: {}",
            database.row<std::int64_t>("SELECT 1 FROM offline_sessions WHERE userId = ?1", account.userId)));
        accounts.push_back({std::move(account.userId), offline_session.has_value(), account.offlineExpiresAt,
                            account.remembered, std::move(account.status)});
    }
    return accounts;
}

Result<std::optional<std::string>, CacheError>
lookup_user_id_by_email(Database& database, const CachedDeviceKeys& keys, std::string_view email) {
    const auto row =
        TRY(explain("Failed to lookup local account: {}",
                    read_authenticated_row<LocalAccountRow>(database, "WHERE emailLookupHash = ?1",
                                                            email_lookup_hash(keys, email))));
    // An unknown email is an empty result, not an error, so callers can tell it from a row that
    // fails its MAC.
    if (!row)
        return std::nullopt;
    TRY(verify(*row, keys));
    return row->record.userId;
}

Result<void, CacheError> recompute_local_account_mac(Database& database, const CachedDeviceKeys& keys,
                                                     const std::string& user_id) {
    // The row is read back as it now stands, so the column update must already have run on this
    // connection.
    const auto row =
        TRY(explain("Failed to read local account: {}",
                    read_authenticated_row<LocalAccountRow>(database, "WHERE userId = ?1", user_id)));
    // A missing account counts as success, because a remembered session can be stored before the
    // account has a row.
    if (!row) {
        log::debug("[SecureState] recompute_local_account_mac: no row for user_id={} — skipping", user_id);
        return {};
    }
    log::debug("[SecureState] Recomputing MAC for local_accounts user_id={}", user_id);
    TRY(explain("Failed to recompute local account MAC: {}",
                write_authenticated_row(database, row_sql<LocalAccountRow>().update, row->record, keys)));
    return {};
}

} // namespace velith::cache
