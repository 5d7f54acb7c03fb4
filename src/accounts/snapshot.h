#pragma once

#include "cache/files/device_cache.h"
#include "cache/snapshot/full_sync_snapshot.h"
#include "key_manager/key_manager.h"

namespace velith::accounts {

// Puts the snapshot in place of the synced rows of its account, which must be signed in. Other people's
// personal entries are left out.
Result<cache::FullSyncSnapshotApplyResult, std::string>
apply_snapshot(key_manager::KeyManagerState& keys, cache::DeviceCache& device,
               cache::FullSyncSnapshotPayload snapshot);

} // namespace velith::accounts
