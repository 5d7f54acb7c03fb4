#pragma once

#include "shell/commands.h"
#include "sync/served_vault.h"

#include <atomic>
#include <memory>

namespace velith::sync {

// A sync under way. A team can have 100,000 records: pages would stand still while these pass through them,
// so they stay here. Each step takes away what the one before has left.
struct SyncState {
    std::atomic<std::uint64_t> pulls = 0; // how many have begun
    std::atomic<std::shared_ptr<ServedVault>> served;
    std::atomic<std::shared_ptr<cache::FullSyncSnapshotPayload>> merged;
    std::atomic<std::shared_ptr<const Tables>> noted; // the rows before a change of many of them
    std::atomic<std::shared_ptr<std::vector<TableChanges>>>
        untold; // what has changed since, the first table last
};

void register_commands(shell::Commands& commands);

} // namespace velith::sync
