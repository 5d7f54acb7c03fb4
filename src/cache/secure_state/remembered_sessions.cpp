/*
 * Stores, loads and deletes an account's remembered session and keeps the remembered flag in
 * local_accounts in step with it. Both writes change the session first, then the flag, then the
 * MAC of the account's row, as one unit. A load returns the record after its MAC has been checked.
 */
#include "cache/secure_state/remembered_sessions.h"

#include "cache/connection/transaction.h"
#include "cache/secure_state/local_accounts.h"

namespace velith::cache {

// If the account has no row yet, the update matches nothing and the session is stored all the
// same. store_offline_session_in_conn later finds it and sets the flag in the row it writes.
Result<void, CacheError> store_remembered_session_in_conn(Database& database, const CachedDeviceKeys& keys,
                                                          const RememberedSessionRecord& session) {
    return take_together(database, [&]() -> Result<void, CacheError> {
        TRY(explain(
            "Failed to store remembered session: {}",
            write_authenticated_row(database, row_sql<RememberedSessionRecord>().upsert, session, keys)));
        TRY(explain(
            "Failed to mark local account remembered: {}",
            database.execute("UPDATE local_accounts SET remembered = 1 WHERE userId = ?1", session.userId)));
        return recompute_local_account_mac(database, keys, session.userId);
    });
}

// Deleting a session that doesn't exist succeeds too, and still clears the flag.
Result<void, CacheError> delete_remembered_session_in_conn(Database& database, const CachedDeviceKeys& keys,
                                                           const std::string& user_id) {
    return take_together(database, [&]() -> Result<void, CacheError> {
        TRY(explain("Failed to delete remembered session: {}",
                    database.execute("DELETE FROM remembered_sessions WHERE userId = ?1", user_id)));
        TRY(explain("Failed to update local account: {}",
                    database.execute("UPDATE local_accounts SET remembered = 0 WHERE userId = ?1", user_id)));
        return recompute_local_account_mac(database, keys, user_id);
    });
}

Result<std::optional<RememberedSessionRecord>, CacheError>
load_verified_remembered_session(Database& database, const CachedDeviceKeys& keys,
                                 const std::string& user_id) {
    auto row =
        TRY(explain("Failed to load remembered session: {}",
                    read_authenticated_row<RememberedSessionRecord>(database, "WHERE userId = ?1", user_id)));
    if (!row)
        return std::nullopt;
    // A row that fails its MAC is an error, so it can't be mistaken for an account that isn't
    // remembered.
    TRY(verify(*row, keys));
    return std::move(row->record);
}

} // namespace velith::cache
