/*
 * Stores and loads one row per account with its team selection, as plain columns without a MAC. A
 * write replaces what was there, and a load returns the row or nothing.
 */
#include "cache/secure_state/local_user_state.h"

namespace velith::cache {

Result<void, CacheError> store_local_user_state_in_conn(Database& database,
                                                        const LocalUserStateRecord& state) {
    // On conflict the other three columns are overwritten, even when the given time is older than
    // the stored one. A caller that wants to keep a value must pass it again.
    TRY(explain(
        "Failed to store local user state: {}",
        database.execute("INSERT INTO local_user_state (userId, selectedTeamIdsJson, lastTeamId, updatedAt) "
                         "VALUES (?1, ?2, ?3, ?4) ON CONFLICT(userId) DO UPDATE SET "
                         "selectedTeamIdsJson = excluded.selectedTeamIdsJson, "
                         "lastTeamId = excluded.lastTeamId, updatedAt = excluded.updatedAt",
                         state.userId, state.selectedTeamIdsJson, state.lastTeamId, state.updatedAt)));
    return {};
}

Result<std::optional<LocalUserStateRecord>, CacheError> load_local_user_state(Database& database,
                                                                              const std::string& user_id) {
    using Text = std::optional<std::string>;
    auto row =
        TRY(explain("Failed to load local user state: {}",
                    database.row<std::string, Text, Text, std::int64_t>(
                        "SELECT userId, selectedTeamIdsJson, lastTeamId, updatedAt FROM local_user_state "
                        "WHERE userId = ?1",
                        user_id)));
    if (!row)
        return std::nullopt;
    // The tuple fills the record by position, so the SELECT list must keep the order of the
    // members. Swapping the two optional texts would still compile and mix them up.
    return std::make_from_tuple<LocalUserStateRecord>(*std::move(row));
}

} // namespace velith::cache
