/*
 * Gives the page three commands: opening encrypted settings, storing a full sync snapshot in the
 * local cache, and removing cached data. Each one locks the key manager and keeps that lock until
 * its result is ready, so the account that was checked is still the signed-in one while the work
 * runs. The cache itself is reached through the device's slot, which holds the open connection or
 * nothing. Failures travel back through TRY as texts.
 */
#include "account_scope/commands/commands.h"

#include "account_scope/key_manager.h"
#include "cache/account_registry/account_rows.h"
#include "cache/commands/page_answer.h"
#include "cache/files/device_cache.h"
#include "cache/files/pending_note.h"
#include "cache/files/set_aside.h"
#include "cache/snapshot/full_sync_snapshot.h"
#include "settings_sync/settings_sync.h"

namespace velith::account_scope {

namespace {

using cache::Database;

// The account stays signed in until the answer stands.
Result<SecureString, std::string> settings_decrypt(KeyManagerState& keys,
                                                   const settings_sync::EncryptedSettingsRecord& record,
                                                   const std::string& expected_user_id) {
    // The lock is a named local, so it lasts through the decryption and the key that is passed by
    // reference can't be replaced meanwhile. The user check has to come before session() is
    // dereferenced, because that optional may be empty.
    const auto manager = keys.lock();
    TRY(manager->require_user(expected_user_id));
    return settings_sync::settings_decrypt(record, manager->session()->dek, expected_user_id);
}

// Stores the snapshot only if it belongs to the signed-in account. The counts are logged first, as
// received, so they may be higher than what is stored once foreign rows have been dropped.
Result<cache::FullSyncSnapshotApplyResult, std::string>
cache_apply_full_sync_snapshot(KeyManagerState& keys, cache::DeviceCache& device,
                               cache::FullSyncSnapshotPayload snapshot) {
    constexpr std::string_view command = "cache_apply_full_sync_snapshot";
    log::info("[CacheCommands] {}: received {} sync_timestamp={} counts={{vault_keys:{}, identities:{}, "
              "hosts:{}, folders:{}, fingerprints:{}, team_keys:{}}}",
              command, snapshot.describe_scope(), snapshot.syncTimestamp, snapshot.vaultKeys.size(),
              snapshot.identities.size(), snapshot.hosts.size(), snapshot.folders.size(),
              snapshot.fingerprints.size(), snapshot.teamKeys.size());
    const auto manager = keys.lock();
    TRY(manager->require_user(snapshot.userId));
    // This changes the snapshot in place, so it has to run before the snapshot is moved into the
    // database call below. Foreign rows don't fail the command: the rest is still applied.
    if (const auto dropped = cache::drop_foreign_personal_rows(snapshot))
        log::warn("[CacheCommands] {}: dropped {} personal row(s) not owned by {}", command, dropped,
                  snapshot.userId);
    return cache::run_for_page(command, device.slot, [&](Database& database) {
        return cache::apply_full_sync_snapshot_to_connection(database, std::move(snapshot));
    });
}

// True when the whole cache is gone. As long as another account needs it, only the named one's rows go.
Result<bool, std::string> cache_wipe_local_data(KeyManagerState& keys, cache::DeviceCache& device,
                                                const std::optional<std::string>& user_id) {
    constexpr std::string_view command = "cache_wipe_local_data";
    // A degraded cache can't tell whether other accounts have rows, so the command gives up before
    // it deletes anything.
    if (TRY(cache::cache_init_device(device)) == cache::CacheStatus::degraded)
        return Fail(std::string(
            "The local cache could not be opened to check for other accounts; nothing was deleted"));

    // Nobody signs in, opens the cache or uses it before the files are gone.
    const auto manager = keys.lock();
    const auto opening = device.opening.lock();
    const auto open = device.slot.write();
    // The slot is checked again under its lock: since the initialisation above, another call may
    // have emptied it, as this function does itself further down.
    if (!*open)
        return Fail(std::string("Cache not initialized; nothing was deleted"));
    const auto& connection = (*open)->connection;
    // Rows can also wait in files set aside, outside the open database, so they are passed to
    // wipe_scope as a reason of their own to keep the cache.
    const bool rows_set_aside = cache::holds_rows_to_carry(device.file());
    const auto scope = TRY(cache::for_page(command, connection.with_connection([&](Database& database) {
        return cache::wipe_scope(database, user_id, rows_set_aside);
    })));

    switch (scope) {
    case cache::WipeScope::account:
        log::warn("[CacheCommands] {}: another account still has rows in the cache or set aside; removing "
                  "only the deleted account's",
                  command);
        // This dereferences user_id, so wipe_scope may answer account only when an id was given.
        // If the purge fails, TRY returns here and the files set aside stay untouched.
        TRY(cache::for_page(command, connection.with_connection([&](Database& database) {
            return cache::purge_account_in_conn(database, *user_id);
        })));
        cache::forget_in_files_set_aside(device.file(), *user_id);
        return false;
    case cache::WipeScope::nothing:
        log::warn(
            "[CacheCommands] {}: accounts still have rows in the cache and none was named; nothing removed",
            command);
        return false;
    case cache::WipeScope::everything: break;
    }
    // The connection is dropped before its files are deleted. From here on the reference
    // connection dangles and must not be used. If the deletion fails, the slot stays empty all the
    // same.
    open->reset();
    TRY(cache::for_page(command, cache::delete_database_files(device.file())));
    log::info("[CacheCommands] {}: local cache removed", command);
    return true;
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("settings_decrypt", settings_decrypt);
    commands.add("cache_apply_full_sync_snapshot", cache_apply_full_sync_snapshot);
    commands.add("cache_wipe_local_data", cache_wipe_local_data);
}

} // namespace velith::account_scope
