/*
 * Declares the record of an account's team selection and the two functions that write and read it
 * by user id.
 */
#pragma once

#include "cache/connection/database.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string>

namespace velith::cache {

// Which teams an account looks at on this device. Only the page reads it.
struct LocalUserStateRecord {
    std::string userId;
    std::optional<std::string> selectedTeamIdsJson;
    std::optional<std::string> lastTeamId;
    // Set by the caller; storing doesn't consult a clock.
    std::int64_t updatedAt = 0;
};
// Boost.Describe sees just the members named here, so a new member must be added to this list as
// well.
BOOST_DESCRIBE_STRUCT(LocalUserStateRecord, (), (userId, selectedTeamIdsJson, lastTeamId, updatedAt))

Result<void, CacheError> store_local_user_state_in_conn(Database& database,
                                                        const LocalUserStateRecord& state);
Result<std::optional<LocalUserStateRecord>, CacheError> load_local_user_state(Database& database,
                                                                              const std::string& user_id);

} // namespace velith::cache
