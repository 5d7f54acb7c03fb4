#pragma once

#include "cache/connection/database.h"
#include "cache/snapshot/full_sync_snapshot.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

// The records of an account, sealed as the server and the cache have them.
namespace velith::sync {

using Record = cache::FullSyncSnapshotEntry;

struct Kind {
    std::string_view table;
    std::string_view entity_type; // its name among the copies that are kept aside
    std::string_view list;        // its name in the server's answer
    std::vector<Record> cache::FullSyncSnapshotPayload::* records;
};

// In the order in which pages take changes: hosts come after what they use.
inline constexpr Kind kinds[] = {
    {"cache_encrypted_folder", "folder", "folders", &cache::FullSyncSnapshotPayload::folders},
    {"cache_encrypted_keys", "vault_key", "vaultKeys", &cache::FullSyncSnapshotPayload::vaultKeys},
    {"cache_encrypted_identity", "identity", "identities", &cache::FullSyncSnapshotPayload::identities},
    {"cache_encrypted_host", "host", "hosts", &cache::FullSyncSnapshotPayload::hosts},
    {"cache_encrypted_fingerprint", "fingerprint", "fingerprints",
     &cache::FullSyncSnapshotPayload::fingerprints},
};

struct Row : Record {
    bool is_synced = false; // false for a row that exists on this device alone
};

// The account's rows of one table, sorted by their ids.
struct Table {
    std::vector<Row> rows;
    std::vector<bool> has_column; // for each member of Record

    const Row* find(std::string_view id) const;
    // Whether the row is what the cache would make of the record.
    bool is_up_to_date(const Row& row, const Record& record) const;
};

using Tables = std::array<Table, std::size(kinds)>; // one for each of `kinds`

Result<Tables, CacheError> read_tables(cache::Database& database, const std::string& owner);

bool has_same_content(const Record& a, const Record& b);
// The same sealed content opens only in the vault for which it was sealed.
bool is_in_same_vault(const Record& a, const Record& b);

// What has changed in one table, by the ids of its rows.
struct TableChanges {
    std::string table;
    std::vector<std::string> resealed; // new, or with another content
    std::vector<std::string> moved;    // with the same content in another place
    std::vector<std::string> gone;
};
BOOST_DESCRIBE_STRUCT(TableChanges, (), (table, resealed, moved, gone))

// Leaves out the tables in which nothing has changed. A team's new key changes how all of its records are
// wrapped. Of these only the ones that pages couldn't read count as changed.
std::vector<TableChanges> changes_between(const Tables& before, const Tables& after,
                                          const std::vector<std::string>& unreadable);

} // namespace velith::sync
