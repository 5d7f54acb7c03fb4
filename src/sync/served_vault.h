#pragma once

#include "sync/records.h"
#include "utils/json.h"

#include <set>

namespace velith::sync {

// The answer of an account's server with all records that the account sees.
struct ServedVault {
    std::uint64_t pull = 0; // the number of the pull that has brought it
    cache::FullSyncSnapshotPayload snapshot;
    std::set<std::string, std::less<>> deleted;
    std::vector<std::string> unreadable; // the ids of entries that can't be read, "" for one without an id
    std::optional<Record> settings;
    bool has_unreadable_settings = false;
    json::Omitted<json::Value> teams_stamp;
};

// Nothing when the answer isn't whole: a list that is missing would be taken for an empty one, and all such
// records would be deleted from the cache. A single record that can't be read is left out.
std::optional<ServedVault> read_served_vault(std::string_view answer);

} // namespace velith::sync
