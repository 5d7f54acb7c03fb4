/*
 * Stores, loads and deletes the snapshot from which an account can be opened offline, and starts
 * the restore of a local session. A snapshot is stored only after its contents match the arguments
 * and its permit has been verified with the key recorded for the account's server. Loading also
 * depends on that server, through the slot scope. The restore itself happens in
 * try_restore_local_session, and the commands here only choose the user.
 */
#include "accounts/commands/commands.h"
#include "accounts/local_restore.h"
#include "accounts/slot_scope.h"
#include "cache/store/store.h"
#include "keychain/account_secrets.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

using cache::CachedDeviceKeys;
using cache::Database;
using cache::DeviceCache;

// Checks run from the snapshot's own contents to the permit, and the row is written last, so any
// failure leaves the stored session as it was. The lock is held throughout, which keeps other
// accounts from signing in meanwhile.
Result<void, Refusal> cache_store_offline_session(const shell::App& app, key_manager::KeyManagerState& keys,
                                                  DeviceCache& device, const std::string& user_id,
                                                  const std::string& email,
                                                  const std::optional<std::string>& display_name,
                                                  const SecureString& snapshot_json, std::int64_t expires_at,
                                                  std::int64_t last_refreshed_at, std::int64_t created_at) {
    log::info("[SecureState] cache_store_offline_session called for user_id={}, snapshot_len={}", user_id,
              snapshot_json.size());
    TRY(ensure_cache(device));
    const auto manager = keys.lock();
    TRY(manager->require_user_or_signed_out(user_id));
    const auto session = TRY(cache::parse_snapshot_json(snapshot_json.view()));
    const auto& snapshot = session.snapshot;
    // The user id was checked against the session, but the text comes separately from the page, so
    // it has to name the same user.
    if (snapshot.userId != user_id)
        return Fail("Snapshot user mismatch");
    // The times arrive twice, as arguments and inside the snapshot, and must be equal. With
    // expires_at 2000 and a snapshot that says 1000, the command fails, so the expiry checked
    // against the permit below is also the one in the stored text.
    if (snapshot.expiresAt != expires_at || snapshot.lastRefreshedAt != last_refreshed_at ||
        snapshot.createdAt != created_at)
        return Fail("Snapshot timestamp mismatch");

    // The inner TRY finds the scope of the account's server first, so that the key is looked up
    // for that server.
    const auto permit_key =
        TRY(keychain::load_offline_permit_key(user_id, TRY(slot_scope_for_user(app, user_id))));
    // A failed lookup has already returned above. An empty result means that the lookup worked and
    // found no key, and without one the permit can't be verified.
    if (!permit_key)
        return Fail("No offline permit key from this account's server is recorded on this device");
    return with_open_store(
        device, [&](Database& database, const CachedDeviceKeys& device_keys) -> Result<void, CacheError> {
            // Done inside the store callback because the device id comes from the device keys,
            // which are only available there. The permit is held against this user, this device,
            // the expiry and the data key version from the snapshot.
            TRY(verify_offline_permit(snapshot.offlinePermit,
                                      {.user_id = user_id,
                                       .device_id = device_keys.device_id_text(),
                                       .expires_at = expires_at,
                                       .dek_version = snapshot.encryptionData.dekVersion},
                                      permit_key));
            return store_offline_session_in_conn(database, device_keys, session, email, display_name);
        });
}

Result<std::optional<std::string>, Refusal> cache_load_offline_session(const shell::App& app,
                                                                       key_manager::KeyManagerState& keys,
                                                                       DeviceCache& device,
                                                                       const std::string& user_id) {
    log::debug("[SecureState] cache_load_offline_session called for user_id={}", user_id);
    TRY(ensure_cache(device));
    TRY(keys.lock()->require_user_or_signed_out(user_id));
    // Resolved before the store is opened and handed to the loader, so the session is loaded for
    // the account's current server scope.
    const auto scope = TRY(slot_scope_for_user(app, user_id));
    auto session = TRY(with_open_store(device, [&](Database& database, const CachedDeviceKeys& device_keys) {
        return load_offline_session(database, device_keys, user_id, scope);
    }));
    // Having no session is a normal answer and not an error, so the page receives an empty value.
    if (!session)
        return std::nullopt;
    // The session is not const, so its text can be moved out instead of copied.
    return std::move(session->text);
}

Result<void, Refusal> cache_delete_offline_session(key_manager::KeyManagerState& keys, DeviceCache& device,
                                                   const std::string& user_id) {
    log::info("[SecureState] cache_delete_offline_session called for user_id={}", user_id);
    TRY(ensure_cache(device));
    // Kept until the row is deleted, unlike in the load above, where the lock ends with the check.
    const auto manager = keys.lock();
    TRY(manager->require_user_or_signed_out(user_id));
    return with_open_store(device, [&](Database& database, const CachedDeviceKeys& device_keys) {
        return delete_offline_session_in_conn(database, device_keys, user_id);
    });
}

// If another account is signed in, this signs it out, unlike the command for a given user.
Result<LocalSessionRestoreResult, Refusal> cache_try_restore_local_session(const shell::App& app) {
    log::info("[SecureState] cache_try_restore_local_session called");
    // The empty argument means that no particular user is asked for.
    return try_restore_local_session(app, {});
}

Result<LocalSessionRestoreResult, Refusal>
cache_try_restore_local_session_for_user(const shell::App& app, key_manager::KeyManagerState& keys,
                                         const std::string& user_id) {
    log::info("[SecureState] cache_try_restore_local_session_for_user called for user_id={}", user_id);
    // Another account being signed in is reported as a result with a reason, not as a refusal, so
    // the page can tell it from a failure. The lock is a temporary of this condition and is
    // released before the restore begins.
    if (!keys.lock()->require_user_or_signed_out(user_id))
        return LocalSessionRestoreResult{.reason = RestoreReason::another_account_unlocked};
    return try_restore_local_session(app, user_id);
}

} // namespace

void register_offline_session_commands(shell::Commands& commands) {
    commands.add("cache_store_offline_session", cache_store_offline_session);
    commands.add("cache_load_offline_session", cache_load_offline_session);
    commands.add("cache_delete_offline_session", cache_delete_offline_session);
    commands.add("cache_try_restore_local_session", cache_try_restore_local_session);
    commands.add("cache_try_restore_local_session_for_user", cache_try_restore_local_session_for_user);
}

} // namespace velith::accounts
