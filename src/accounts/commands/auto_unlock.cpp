/*
 * Restoring a session without a password takes two halves: a session key in the OS keychain and,
 * in a database row, the data key encrypted under it. The sek_ commands handle the first half and
 * the cache_ commands the second, and none of them touches both. The page therefore has to store
 * and delete the halves in pairs. Storing a row requires its user to be signed in, while loading
 * and deleting also work when signed out.
 */
#include "accounts/commands/commands.h"
#include "accounts/slot_scope.h"
#include "cache/secure_state/remembered_sessions.h"
#include "cache/store/store.h"
#include "key_manager/session_key.h"
#include "keychain/account_secrets.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

using cache::CachedDeviceKeys;
using cache::Database;

// The scope is looked up before the key manager is locked. The lock is a temporary in the return
// expression, so it lasts for the whole of store_session_with and ends with it.
Result<key_manager::SekSessionResult, Refusal>
sek_store_session(const shell::App& app, key_manager::KeyManagerState& keys, const std::string& user_id) {
    log::info("[SEK Manager] sek_store_session: Starting session store for user: {}", user_id);
    const auto scope = TRY(slot_scope_for_user(app, user_id));
    return key_manager::store_session_with(*keys.lock(), user_id, scope);
}

// Callers only log a failure: the page deletes the data key that was sealed under this session key as well,
// so a session key that stays behind opens nothing.
Result<void, std::string> delete_account_sek(const shell::App& app, const std::string& user_id) {
    return keychain::delete_sek(user_id, TRY(slot_scope_for_user(app, user_id)));
}

// Signs the account out in memory and then deletes its session key. It fails only if another
// account is signed in. A keychain error is logged and the command still succeeds, because the
// session is gone by then.
Result<void, Refusal> sek_clear_session(const shell::App& app, key_manager::KeyManagerState& keys,
                                        const std::string& user_id) {
    log::info("[SEK Manager] sek_clear_session: Clearing session for user: {}", user_id);
    {
        // The enclosing block releases the lock before the keychain is called. The user check and
        // the clearing share one lock, so no other account can sign in between them and be cleared
        // by mistake.
        const auto manager = keys.lock();
        TRY(manager->require_user_or_signed_out(user_id));
        // After the check above, a session that exists belongs to this user. When signed out,
        // there is nothing to clear and the keychain entry is still deleted.
        if (manager->session()) {
            log::debug("[SEK Manager] sek_clear_session: Clearing DEK from KeyManagerState");
            // The empty argument names no flow to keep, whereas km_logout can pass one to spare a
            // waiting export key.
            manager->clear_session_keeping({});
        }
    }
    log::debug("[SEK Manager] sek_clear_session: Deleting SEK from OS Keychain (unified vault)");
    if (const auto deleted = delete_account_sek(app, user_id))
        log::info("[SEK Manager] sek_clear_session: SEK deleted from keychain");
    else
        log::warn("[SEK Manager] sek_clear_session: Failed to delete SEK from keychain (may not exist): {}",
                  deleted.error());
    log::info("[SEK Manager] sek_clear_session: Session cleared for user: {}", user_id);
    return {};
}

// Unlike sek_clear_session, this leaves the account signed in, so its data key stays in memory.
// The database row is not touched either and has its own delete command.
Result<void, Refusal> sek_disable_auto_unlock(const shell::App& app, key_manager::KeyManagerState& keys,
                                              const std::string& user_id) {
    log::info("[SEK Manager] sek_disable_auto_unlock: Removing SEK for user: {}", user_id);
    TRY(keys.lock()->require_user_or_signed_out(user_id));
    if (const auto deleted = delete_account_sek(app, user_id))
        log::info("[SEK Manager] sek_disable_auto_unlock: SEK removed from keychain for user: {}", user_id);
    else
        log::warn("[SEK Manager] sek_disable_auto_unlock: Failed to remove SEK (may not exist): {}",
                  deleted.error());
    return {};
}

// The data key arrives already encrypted, together with its nonce and version.
Result<void, Refusal> cache_store_remembered_session(key_manager::KeyManagerState& keys,
                                                     cache::DeviceCache& device, const std::string& user_id,
                                                     const std::string& encrypted_dek_local,
                                                     const std::string& sek_nonce, std::int32_t dek_version,
                                                     std::int64_t created_at) {
    log::info("[SecureState] cache_store_remembered_session called for user_id={}, dek_version={}", user_id,
              dek_version);
    TRY(ensure_cache(device));
    const auto manager = keys.lock();
    // Being signed out is not enough here: a row may only be written for the account whose session
    // is open. The named lock keeps it open until the row is stored.
    TRY(manager->require_user(user_id));
    return with_open_store(device, [&](Database& database, const CachedDeviceKeys& device_keys) {
        // The record is filled by position. The first three fields are strings, so swapping the
        // encrypted key and the nonce would still compile.
        return store_remembered_session_in_conn(
            database, device_keys, {user_id, encrypted_dek_local, sek_nonce, dek_version, created_at});
    });
}

Result<std::optional<cache::RememberedSessionRecord>, Refusal>
cache_load_remembered_session(key_manager::KeyManagerState& keys, cache::DeviceCache& device,
                              const std::string& user_id) {
    log::debug("[SecureState] cache_load_remembered_session called for user_id={}", user_id);
    TRY(ensure_cache(device));
    // Only the check needs the lock, which ends with this statement. The device keys are passed on
    // below so that the row can be verified as it is loaded.
    TRY(keys.lock()->require_user_or_signed_out(user_id));
    return with_open_store(device, [&](Database& database, const CachedDeviceKeys& device_keys) {
        return load_verified_remembered_session(database, device_keys, user_id);
    });
}

// Allowed while signed out, so a page can still clean up after the session has ended. The lock is
// kept during the deletion, so no sign-in can come between the check and the delete.
Result<void, Refusal> cache_delete_remembered_session(key_manager::KeyManagerState& keys,
                                                      cache::DeviceCache& device,
                                                      const std::string& user_id) {
    log::info("[SecureState] cache_delete_remembered_session called for user_id={}", user_id);
    TRY(ensure_cache(device));
    const auto manager = keys.lock();
    TRY(manager->require_user_or_signed_out(user_id));
    return with_open_store(device, [&](Database& database, const CachedDeviceKeys& device_keys) {
        return delete_remembered_session_in_conn(database, device_keys, user_id);
    });
}

} // namespace

void register_auto_unlock_commands(shell::Commands& commands) {
    commands.add("sek_store_session", sek_store_session);
    commands.add("sek_clear_session", sek_clear_session);
    commands.add("sek_disable_auto_unlock", sek_disable_auto_unlock);
    commands.add("cache_store_remembered_session", cache_store_remembered_session);
    commands.add("cache_load_remembered_session", cache_load_remembered_session);
    commands.add("cache_delete_remembered_session", cache_delete_remembered_session);
}

} // namespace velith::accounts
