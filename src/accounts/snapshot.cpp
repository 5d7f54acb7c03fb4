/*
 * Applies a full snapshot to the device's cache in three steps, each relying on the one before:
 * match its account to the signed-in one, drop foreign personal rows from it, then move it into
 * the database.
 */
#include "accounts/snapshot.h"

#include "cache/store/page_answer.h"
#include "utils/log.h"

namespace velith::accounts {

Result<cache::FullSyncSnapshotApplyResult, std::string>
apply_snapshot(key_manager::KeyManagerState& keys, cache::DeviceCache& device,
               cache::FullSyncSnapshotPayload snapshot) {
    constexpr std::string_view command = "cache_apply_full_sync_snapshot";
    log::info("[CacheCommands] {}: received {} sync_timestamp={} counts={{vault_keys:{}, identities:{}, "
              "hosts:{}, folders:{}, fingerprints:{}, team_keys:{}}}",
              command, snapshot.describe_scope(), snapshot.syncTimestamp, snapshot.vaultKeys.size(),
              snapshot.identities.size(), snapshot.hosts.size(), snapshot.folders.size(),
              snapshot.fingerprints.size(), snapshot.teamKeys.size());
    // Held until the function returns, so that the account checked on the next line can't change
    // while the rows are written.
    const auto manager = keys.lock();
    TRY(manager->require_user(snapshot.userId));
    // Changes the snapshot in place, so the counts logged above can be higher than what is stored.
    if (const auto dropped = cache::drop_foreign_personal_rows(snapshot))
        log::warn("[CacheCommands] {}: dropped {} personal row(s) not owned by {}", command, dropped,
                  snapshot.userId);
    return cache::run_cache_command(
        "cache_apply_full_sync_snapshot: failed", device.slot, [&](cache::Database& database) {
            return cache::apply_full_sync_snapshot_to_connection(database, std::move(snapshot));
        });
}

} // namespace velith::accounts
