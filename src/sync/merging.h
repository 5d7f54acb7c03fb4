#pragma once

#include "sync/served_vault.h"

#include <functional>

namespace velith::sync {

// How far the account trusts its teams, as the page knows them.
struct Trust {
    std::string owner;
    std::set<std::string> verified; // their records are taken
    std::set<std::string> refused;  // they keep the rows that they have
};

struct RowName {
    std::string table;
    std::string id;
};
BOOST_DESCRIBE_STRUCT(RowName, (), (table, id))

struct Merged {
    // Holds only the records that differ from the cache's rows. All others are among the ids to keep.
    cache::FullSyncSnapshotPayload snapshot;
    // The rows that the server has lost, or has only in an older version. A server that was set
    // back to an old backup lacks the newest ones, so copies of them are kept aside before the snapshot
    // replaces them.
    std::vector<RowName> behind;
    std::size_t unreadable = 0; // the account's own records that can't be opened
    bool is_complete = false;   // the cache will hold just what the server has
};

// Whether the record of that type can be opened.
using Opens = std::function<bool(std::string_view entity_type, const Record& record)>;

// Decides what the server's vault changes in the cache. `waiting` are the entries with changes that the
// server doesn't know yet: their rows stay as they are.
Merged merge(ServedVault served, const Tables& tables, const Trust& trust, std::set<std::string> waiting,
             const Opens& opens);

} // namespace velith::sync
