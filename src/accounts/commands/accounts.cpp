/*
 * Works on the cache database, the OS keychain and the key manager's session on behalf of one
 * account at a time. The database commands share an order: ensure_cache, then the key manager's
 * lock, then a check of the user against the session, then the work inside with_open_store. Those
 * that write to the database keep the lock until the write is over, so the checked session is
 * still the current one at that moment. Recording and removing an account also consult the
 * keychain, since its secrets have to agree with the rows.
 */
#include "accounts/commands/commands.h"
#include "accounts/slot_scope.h"
#include "cache/account_registry/account_list.h"
#include "cache/account_registry/account_rows.h"
#include "cache/secure_state/local_user_state.h"
#include "cache/store/store.h"
#include "error/refusal.h"
#include "key_manager/active_user.h"
#include "keychain/account_secrets.h"
#include "keychain/keychain.h"
#include "utils/log.h"

#include <algorithm>

// Commands for what this device remembers of its accounts. While one of them writes, nobody signs in or out.
namespace velith::accounts {

namespace {

using cache::CachedDeviceKeys;
using cache::Database;
using cache::DeviceCache;

// Whether the account is known can only be read from the database, so the pointer is validated
// inside the store callback and not before it. The write comes last, which means that a refused
// pointer leaves the device state as it was.
Result<void, std::string> cache_set_active_user_pending(key_manager::KeyManagerState& keys,
                                                        DeviceCache& device, const std::string& user_id) {
    log::info("[SecureState] cache_set_active_user_pending called for user_id={}", user_id);
    TRY(ensure_cache(device));
    // Named, so that the lock lasts until the function returns. As a temporary it would be gone
    // before the callback reads the manager.
    const auto manager = keys.lock();
    return with_open_store(
        device, [&](Database& database, const CachedDeviceKeys& device_keys) -> Result<void, Refusal> {
            const bool is_known = TRY(is_known_account(database, device_keys, user_id));
            TRY(key_manager::validate_pending_pointer(*manager, user_id, is_known));
            TRY(upsert_device_state(database, device_keys, user_id));
            return {};
        });
}

// Also works while nobody is signed in, but not while another account is. The time in the record
// is taken here and not from the caller.
Result<void, std::string>
cache_store_local_user_state(key_manager::KeyManagerState& keys, DeviceCache& device,
                             const std::string& user_id,
                             const std::optional<std::string>& selected_team_ids_json,
                             const std::optional<std::string>& last_team_id) {
    TRY(ensure_cache(device));
    const auto manager = keys.lock();
    TRY(manager->require_user_or_signed_out(user_id));
    return with_open_store(device, [&](Database& database, const CachedDeviceKeys&) {
        return store_local_user_state_in_conn(
            database, {user_id, selected_team_ids_json, last_team_id, system_time().utc_ms()});
    });
}

Result<std::optional<cache::LocalUserStateRecord>, std::string>
cache_load_local_user_state(key_manager::KeyManagerState& keys, DeviceCache& device,
                            const std::string& user_id) {
    TRY(ensure_cache(device));
    // The lock is a temporary and ends with this statement, so the read below runs without it. The
    // commands that write keep theirs.
    TRY(keys.lock()->require_user_or_signed_out(user_id));
    return with_open_store(device, [&](Database& database, const CachedDeviceKeys&) {
        return load_local_user_state(database, user_id);
    });
}

// Goes from cheap checks to costly ones: first the arguments, then the session, the keychain and
// the database. The row is written only when each of them agrees.
Result<void, std::string> accounts_record(key_manager::KeyManagerState& keys, DeviceCache& device,
                                          const std::string& user_id, const std::string& auth_url,
                                          const std::string& server_mode,
                                          const std::optional<std::string>& self_hosted_url,
                                          const cache::AccountProfile& profile) {
    const auto server = TRY(cache::validate_server_config(auth_url, server_mode, self_hosted_url));
    constexpr std::string_view sign_in_methods[] = {"email", "google", "github", "sso"};
    // A profile without a sign-in method passes. The comparison is exact, so "github" is accepted
    // and "GitHub" is refused.
    if (profile.signInMethod &&
        std::ranges::find(sign_in_methods, *profile.signInMethod) == std::end(sign_in_methods))
        return Fail("Unknown sign-in method: " + *profile.signInMethod);
    const std::string other_server = "This account is saved on this device for a different server";

    TRY(ensure_cache(device));
    const auto manager = keys.lock();
    // Stricter than the other commands here: being signed out is refused too.
    if (!manager->session() || manager->session()->user_id != user_id)
        return Fail(std::string("Only the signed-in account can be recorded"));
    // Compares whole lists, so the vault must name exactly one issuer for the user, and it must be
    // this server. With server A, the list {A} passes, while {}, {B} and {A, B} all fail.
    if (TRY(keychain::read_vault()).session_issuers(user_id) != std::vector{server.authOrigin})
        return Fail(other_server);
    return with_open_store(
        device, [&](Database& database, const CachedDeviceKeys& device_keys) -> Result<void, Refusal> {
            if (!TRY(has_room_for(database, device_keys, user_id)))
                return Fail("account_limit_reached");
            const auto recorded = TRY(recorded_auth_origin(database, device_keys, user_id));
            // An account without a recorded origin passes. The first test is needed because an
            // empty optional is unequal to every origin, which would refuse an account's first
            // recording.
            if (recorded && recorded != server.authOrigin)
                return Fail(other_server);
            TRY(record_account(database, device_keys, user_id, server, profile, system_time().utc_ms()));
            return {};
        });
}

// Removes the account from the database, then from the files set aside, then from the keychain. If
// an early step fails, the later ones don't run.
Result<void, std::string> accounts_remove(key_manager::KeyManagerState& keys, DeviceCache& device,
                                          const std::string& user_id) {
    TRY(ensure_cache(device));
    const auto manager = keys.lock();
    TRY(with_open_store(
        device, [&](Database& database, const CachedDeviceKeys& device_keys) -> Result<void, Refusal> {
            // The device state is read in the same callback that purges, so the decision rests on
            // the rows as they are now. A refusal here returns before anything is deleted.
            TRY(key_manager::check_removable(*manager, TRY(load_device_state(database, device_keys)),
                                             user_id));
            TRY(purge_account_in_conn(database, user_id));
            return {};
        }));
    cache::forget_in_files_set_aside(device.file(), user_id);
    // Runs last. If it fails, the caller gets the error although the rows are already purged, so
    // an error from this command does not mean that nothing changed.
    TRY(keychain::delete_user_secrets(user_id));
    log::info("[AccountRegistry] Removed account {} from this device", user_id);
    return {};
}

// Answers false when the registry or the keychain can't be read, as well as when there is no
// token. A caller can't tell these cases apart, and only the first one is logged here.
Result<bool, std::string> keychain_has_token(const shell::App& app, const std::string& user_id) {
    const auto scope = slot_scope_for_user(app, user_id);
    if (!scope) {
        log::warn("[Keychain] keychain_has_token: account registry unavailable: {}", scope.error());
        return false;
    }
    return keychain::has_session_token(user_id, *scope).value_or(false);
}

Result<void, std::string> keychain_delete_token(const shell::App& app, key_manager::KeyManagerState& keys,
                                                const std::string& user_id) {
    TRY(keys.lock()->require_user_or_signed_out(user_id));
    // The scope is resolved before the keychain is called, so an unavailable registry ends the
    // command with an error and the token stays.
    return keychain::delete_token(user_id, TRY(slot_scope_for_user(app, user_id)));
}

} // namespace

void register_account_commands(shell::Commands& commands) {
    commands.add("cache_set_active_user_pending", cache_set_active_user_pending);
    commands.add("cache_set_active_user_verified", key_manager::cache_set_active_user_verified);
    commands.add("cache_store_local_user_state", cache_store_local_user_state);
    commands.add("cache_load_local_user_state", cache_load_local_user_state);
    commands.add("accounts_record", accounts_record);
    commands.add("accounts_remove", accounts_remove);
    commands.add("keychain_has_token", keychain_has_token);
    commands.add("keychain_delete_token", keychain_delete_token);
}

} // namespace velith::accounts
