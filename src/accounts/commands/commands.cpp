#include "accounts/commands/commands.h"

#include "accounts/wipe.h"
#include "cache/files/device_cache.h"
#include "cache/snapshot/full_sync_snapshot.h"
#include "cache/store/page_answer.h"
#include "key_manager/key_manager.h"
#include "settings/settings_sync.h"

namespace velith::accounts {

namespace {

using cache::Database;

// The lock keeps the account signed in until its settings are decrypted.
Result<SecureString, std::string> settings_decrypt(key_manager::KeyManagerState& keys,
                                                   const settings_sync::EncryptedSettingsRecord& record,
                                                   const std::string& expected_user_id) {
    const auto manager = keys.lock();
    TRY(manager->require_user(expected_user_id));
    return settings_sync::settings_decrypt(record, manager->session()->dek, expected_user_id);
}

Result<cache::FullSyncSnapshotApplyResult, std::string>
cache_apply_full_sync_snapshot(key_manager::KeyManagerState& keys, cache::DeviceCache& device,
                               cache::FullSyncSnapshotPayload snapshot) {
    constexpr std::string_view command = "cache_apply_full_sync_snapshot";
    log::info("[CacheCommands] {}: received {} sync_timestamp={} counts={{vault_keys:{}, identities:{}, "
              "hosts:{}, folders:{}, fingerprints:{}, team_keys:{}}}",
              command, snapshot.describe_scope(), snapshot.syncTimestamp, snapshot.vaultKeys.size(),
              snapshot.identities.size(), snapshot.hosts.size(), snapshot.folders.size(),
              snapshot.fingerprints.size(), snapshot.teamKeys.size());
    const auto manager = keys.lock();
    TRY(manager->require_user(snapshot.userId));
    if (const auto dropped = cache::drop_foreign_personal_rows(snapshot))
        log::warn("[CacheCommands] {}: dropped {} personal row(s) not owned by {}", command, dropped,
                  snapshot.userId);
    return cache::run_cache_command(
        "cache_apply_full_sync_snapshot: failed", device.slot, [&](Database& database) {
            return cache::apply_full_sync_snapshot_to_connection(database, std::move(snapshot));
        });
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("settings_decrypt", settings_decrypt);
    commands.add("cache_apply_full_sync_snapshot", cache_apply_full_sync_snapshot);
    commands.add("cache_wipe_local_data", cache_wipe_local_data);
    register_account_commands(commands);
    register_account_key_commands(commands);
    register_auto_unlock_commands(commands);
    register_encryption_setup_commands(commands);
    register_export_key_login_commands(commands);
    register_key_session_commands(commands);
    register_local_vault_commands(commands);
    register_offline_session_commands(commands);
    register_pending_export_key_commands(commands);
    register_recovery_commands(commands);
    register_vault_entry_commands(commands);
}

} // namespace velith::accounts
