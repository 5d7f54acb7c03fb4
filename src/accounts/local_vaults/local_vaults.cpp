/*
 * Runs the life of local vaults: creating, unlocking, restoring, recovering and changing them.
 * Slow key work is done with no lock held, so the methods that need it first check cheaply, then
 * do the work, then take the key manager lock and check again before they store or open anything.
 * That second lock is kept until the end of the change, which is why the later checks count and
 * the earlier ones only save time. The store is opened while the key lock is held, and the
 * callbacks given to it don't take that lock themselves.
 */
#include "accounts/local_vaults/local_vaults.h"

#include "cache/account_registry/account_list.h"
#include "cache/account_registry/local_vault_list.h"
#include "cache/account_registry/registry.h"
#include "cache/secure_state/remembered_sessions.h"
#include "cache/store/store.h"
#include "crypto/recovery.h"
#include "error/refusal.h"
#include "key_manager/active_user.h"
#include "key_manager/session_key.h"
#include "utils/log.h"
#include "utils/text.h"

#include <exception>

namespace velith::accounts {

namespace {

using cache::CachedDeviceKeys;
using cache::Database;
using cache::LocalVaultRecord;

constexpr char account_limit_reached[] = "account_limit_reached"; // the page looks for this text

// A missing name and one of nothing but blanks both give no name, and "  Home " becomes "Home".
std::optional<std::string> display_name(const std::optional<std::string>& given) {
    const auto name = text::trim(given ? std::string_view(*given) : std::string_view());
    if (name.empty())
        return std::nullopt;
    return std::string(name);
}

// Turns "not found" into a refusal, for callers that can't go on without the record.
Result<LocalVaultRecord, Refusal> if_there(std::optional<LocalVaultRecord> record) {
    if (!record)
        return Fail("No local account with this id on this device");
    return std::move(*record);
}

// The caller must hold the lock that keys was reached through. The signing key goes in still
// sealed, as the record has it.
void load_local_session(key_manager::KeyManager& keys, crypto::SecureBytes dek,
                        const LocalVaultRecord& record) {
    keys.set_session(std::move(dek), record.userId, record.dekVersion,
                     key_manager::SealedSigningKey{record.signing.encrypted_private_key,
                                                   record.signing.private_key_nonce});
}

} // namespace

// For a key that was opened while no lock was held. The caller now holds the lock, and the session
// may have changed in between, so both the user and the key itself are compared with what is open.
Result<void, Refusal> confirm_opened_local_vault(const key_manager::KeyManager& keys,
                                                 const std::string& user_id, const crypto::SecureBytes& dek) {
    TRY(keys.require_user(user_id));
    if (keys.session()->dek != dek)
        return Fail("Wrong password");
    return {};
}

Result<LocalVaultCreated, Refusal> LocalVaults::create(LocalVaultCreateInput input) {
    // This and the next check only avoid seconds of needless key work. The lock returned here is
    // dropped at once, so both are made again below.
    TRY(unless_another_is_open(""));
    if (!TRY(device_has_room("")))
        return Fail(account_limit_reached);
    const auto password = optional_password(std::move(input.password));
    const auto device_key = TRY(local_vault_device_key());
    auto vault = TRY(off_runtime([&] {
        // The seal only refers to the cost and the device key. Both outlive the call, since
        // off_runtime finishes the work before it returns.
        return new_local_vault(password, display_name(input.displayName),
                               {setting_.cost, device_key.as_array()}, setting_.clock);
    }));

    // Held to the end, so no other session can be opened between storing the vault and loading it.
    const auto keys = TRY(unless_another_is_open(""));
    TRY(cache::with_store(device_,
                          [&](Database& database, const CachedDeviceKeys& device) -> Result<void, Refusal> {
                              // Asked again inside the same store call as the insert, now with the
                              // real id, because another account may have been added during the
                              // key work.
                              if (!TRY(cache::has_room_for(database, device, vault.record.userId)))
                                  return Fail(account_limit_reached);
                              return cache::local_vault::insert(database, device, vault.record);
                          }));
    // Comes after the insert, so a vault that couldn't be stored is never opened.
    load_local_session(*keys, std::move(vault.dek), vault.record);
    log::info("[KeyManager] km_local_vault_create: local account {} created", vault.record.userId);
    // Moves the id out of the record, so the session and the log line above must have used it
    // already.
    return LocalVaultCreated{std::move(vault.record.userId), std::move(vault.recovery_key_mnemonic)};
}

Result<void, Refusal> LocalVaults::unlock(LocalVaultUnlockInput input) {
    TRY(unless_another_is_open(input.userId));
    TRY(require_still_local(input.userId));
    const auto record = TRY(load_local_vault(input.userId));
    // Opened with no lock held, since a password takes seconds.
    auto dek = TRY(open(record, std::move(input.password)));

    const auto keys = TRY(unless_another_is_open(input.userId));
    // The account may have been removed or moved meanwhile. Neither happens under this lock.
    TRY(require_still_local(input.userId));
    // Only asks whether the vault still exists. The record read earlier still fits, because a
    // password changed in the meantime wraps the same data key.
    TRY(load_local_vault(input.userId));
    load_local_session(*keys, std::move(dek), record);
    return {};
}

Result<void, Refusal> LocalVaults::recover(LocalVaultRecoverInput input) {
    TRY(unless_another_is_open(input.userId));
    TRY(require_still_local(input.userId));
    const auto record = TRY(load_local_vault(input.userId));
    const auto next = optional_password(std::move(input.newPassword));
    const auto device_key = TRY(local_vault_device_key());
    auto recovered = TRY(off_runtime([&] {
        return recover_local_vault(record, input.recoveryKeyMnemonic, next,
                                   {setting_.cost, device_key.as_array()});
    }));

    const auto keys = TRY(unless_another_is_open(input.userId));
    // The wrap that the work started from is handed over with the new one, so a password changed
    // in the meantime can be noticed.
    const auto changed = TRY(modify_local_vault(input.userId, [&](LocalVaultRecord& current) {
        return cache::local_vault::replace_wrap(current, record.wrap, recovered.wrap);
    }));
    // Uses the record as it was stored, not the copy read before the key work.
    load_local_session(*keys, std::move(recovered.dek), changed);
    return {};
}

Result<LocalVaultRestoreResult, Refusal> LocalVaults::restore_session(const std::string& user_id) {
    using Reason = LocalVaultReason;
    // A reason is an ordinary result for the page. Only a failing store or keyring comes back as a
    // Refusal.
    const auto refuse = [](Reason reason) { return LocalVaultRestoreResult{false, reason}; };
    // A first look only: the lock is gone once the condition has been evaluated.
    if (!unless_another_is_open(user_id))
        return refuse(Reason::another_account_unlocked);

    struct Kept {
        LocalVaultRecord vault;
        cache::RememberedSessionRecord session;
    };

    using Found = Result<Kept, Reason>;
    // Two levels of result: the outer one fails when the store does, the inner one says why this
    // account can't be restored. All three reads share one store call, so they describe the same
    // moment.
    const auto kept = TRY(cache::with_store(
        device_, [&](Database& database, const CachedDeviceKeys& keys) -> Result<Found, CacheError> {
            auto vault = TRY(cache::local_vault::load(database, keys, user_id));
            if (!vault)
                return Found(Fail(Reason::not_a_local_account));
            // An account with a recorded server is no longer purely local and isn't restored here,
            // even if its vault is still on the device.
            if (TRY(cache::recorded_auth_origin(database, keys, user_id)))
                return Found(Fail(Reason::recorded_with_server));
            auto session = TRY(cache::load_verified_remembered_session(database, keys, user_id));
            if (!session)
                return Found(Fail(Reason::no_remembered_session));
            return Found(Kept{std::move(*vault), std::move(*session)});
        }));
    if (!kept)
        return refuse(kept.error());
    // The remembered key must be the one the vault uses. If the session has version 1 and the
    // vault version 2, the key is refused before the keyring is asked.
    if (kept->session.dekVersion != kept->vault.dekVersion)
        return refuse(Reason::dek_version_mismatch);

    const keychain::SlotScope local_slot{{"", {}}, keychain::SlotOwner::Local()};
    auto dek = TRY(key_manager::unwrap_sek_session(user_id, local_slot, kept->session.encryptedDekLocal,
                                                   kept->session.sekNonce, kept->session.dekVersion));
    {
        // The lock was free during the unwrapping, so the check is repeated, and this time the
        // lock is kept until the session is loaded.
        const auto keys = unless_another_is_open(user_id);
        if (!keys)
            return refuse(Reason::another_account_unlocked);
        if (!TRY(find_local_vault(user_id))) // removed while the keyring was asked
            return refuse(Reason::not_a_local_account);
        load_local_session(**keys, std::move(dek), kept->vault);
    }
    // The block above has ended and released the lock by now. This call gets the key manager state
    // itself.
    TRY(key_manager::cache_set_active_user_verified(keys_, device_, user_id));
    return LocalVaultRestoreResult{.success = true};
}

Result<void, Refusal> LocalVaults::change_password(LocalVaultChangePasswordInput input) {
    // Signed out is allowed too, because the current password is proved by opening the vault. Only
    // another user's session stands in the way.
    TRY(keys_.lock()->require_user_or_signed_out(input.userId));
    const auto record = TRY(load_local_vault(input.userId));
    const auto current = optional_password(std::move(input.currentPassword));
    const auto next = optional_password(std::move(input.newPassword));
    const auto device_key = TRY(local_vault_device_key());
    const auto wrap = TRY(off_runtime(
        [&] { return rewrap_local_vault(record, current, next, {setting_.cost, device_key.as_array()}); }));

    const auto keys = keys_.lock();
    TRY(keys->require_user_or_signed_out(input.userId));
    // Replaces the wrap only. An open session keeps working, since its data key is unchanged.
    TRY(modify_local_vault(input.userId, [&](LocalVaultRecord& stored) {
        return cache::local_vault::replace_wrap(stored, record.wrap, wrap);
    }));
    return {};
}

Result<SecureString, Refusal> LocalVaults::new_recovery_key(const std::string& user_id, Password password) {
    // Asks for the password although the vault is open, so an unattended session isn't enough to
    // get a new recovery key.
    const auto dek = TRY(open_local_vault_with(user_id, std::move(password)));
    const auto keys = keys_.lock();
    // The vault was opened without the lock, so the key must still be that of the open session.
    TRY(confirm_opened_local_vault(*keys, user_id, dek));
    auto recovery = crypto::generate_recovery_key(dek.as_array());
    if (!recovery)
        return Fail(recovery.error().user_message());
    // The blob and its nonce belong together and are replaced in one change. This ends the old
    // recovery key, and the new one counts as unconfirmed until confirm_recovery is called.
    TRY(modify_local_vault(user_id, [&](LocalVaultRecord& record) -> Result<void, std::string> {
        record.recoveryBlob = recovery->recovery_blob;
        record.recoveryNonce = recovery->recovery_nonce;
        record.recoveryConfirmed = false;
        return {};
    }));
    // Given out only after the store has the matching blob, so the user never notes down a key
    // that opens nothing.
    return std::move(recovery->recovery_key_mnemonic);
}

Result<void, Refusal> LocalVaults::confirm_recovery(const std::string& user_id) {
    const auto keys = keys_.lock();
    TRY(keys->require_user(user_id));
    TRY(modify_local_vault(user_id, [](LocalVaultRecord& record) -> Result<void, std::string> {
        record.recoveryConfirmed = true;
        return {};
    }));
    return {};
}

Result<void, Refusal> LocalVaults::rename(const std::string& user_id,
                                          const std::optional<std::string>& name) {
    const auto keys = keys_.lock();
    TRY(keys->require_user(user_id));
    TRY(modify_local_vault(user_id, [&](LocalVaultRecord& record) -> Result<void, std::string> {
        // Blank or missing input removes the name.
        record.displayName = display_name(name);
        return {};
    }));
    return {};
}

// The lock covers only the check of the user. By the time the key is returned the session may have
// changed, so callers follow up with confirm_opened_local_vault.
Result<crypto::SecureBytes, Refusal> LocalVaults::open_local_vault_with(const std::string& user_id,
                                                                        Password password) {
    TRY(keys_.lock()->require_user(user_id));
    return open(TRY(load_local_vault(user_id)), std::move(password));
}

// A recorded server means that the account has moved there. The answer holds only as long as the
// key manager lock is held, so unlock asks once before the key work and once after it.
Result<void, Refusal> LocalVaults::require_still_local(const std::string& user_id) {
    const auto server = TRY(cache::with_store(device_, [&](Database& database, const CachedDeviceKeys& keys) {
        return cache::recorded_auth_origin(database, keys, user_id);
    }));
    if (server)
        return Fail("This account now has a server. Sign in to it there to open its vault.");
    return {};
}

void LocalVaults::drop_superseded_local_vault(const std::string& user_id) {
    // Kept through the store call below, because session is a reference and its data key is passed
    // on as a view.
    const auto keys = keys_.lock();
    const auto& session = keys->session();
    if (!session || session->user_id != user_id)
        return;
    const auto dropped = cache::with_store(device_, [&](Database& database, const CachedDeviceKeys& device) {
        return cache::drop_if_superseded(database, device, user_id, session->dek.as_array());
    });
    // Nobody waits for this clean-up, so a failure is only logged. When nothing was dropped,
    // nothing is said.
    if (!dropped)
        log::warn("[KeyManager] Could not check for a local vault left from an upgrade: {}", dropped.error());
    else if (*dropped)
        log::info("[KeyManager] Dropped the local vault {} left from its upgrade", user_id);
}

// Passes when nothing is open or when this user's own vault is. The lock is returned with the
// answer: a caller that keeps it can rely on the answer, and one that lets it go has only had a
// quick look.
Result<key_manager::KeyManagerState::Lock, Refusal>
LocalVaults::unless_another_is_open(std::string_view user_id) {
    auto keys = keys_.lock();
    if (keys->session() && keys->session()->user_id != user_id)
        return Fail("Another account's vault is open. Lock it first.");
    return keys;
}

Result<std::optional<LocalVaultRecord>, Refusal> LocalVaults::find_local_vault(const std::string& user_id) {
    return cache::with_store(device_, [&](Database& database, const CachedDeviceKeys& keys) {
        return cache::local_vault::load(database, keys, user_id);
    });
}

Result<LocalVaultRecord, Refusal> LocalVaults::load_local_vault(const std::string& user_id) {
    return if_there(TRY(find_local_vault(user_id)));
}

// Returns a copy, which can be used after the store call is over.
Result<crypto::SecureBytes, Refusal> LocalVaults::local_vault_device_key() {
    return cache::with_store(
        device_, [](Database&, const CachedDeviceKeys& keys) -> Result<crypto::SecureBytes, CacheError> {
            return keys.local_vault_key;
        });
}

Result<bool, Refusal> LocalVaults::device_has_room(const std::string& user_id) {
    return TRY(cache::with_store(device_, [&](Database& database, const CachedDeviceKeys& keys) {
        return cache::has_room_for(database, keys, user_id);
    }));
}

// Gives back the record as changed, or a refusal if the vault is gone. The change runs inside the
// store call and gets the stored record, so it can't overwrite newer fields with an old copy.
Result<LocalVaultRecord, Refusal> LocalVaults::modify_local_vault(const std::string& user_id,
                                                                  const cache::local_vault::Change& change) {
    return if_there(TRY(cache::with_store(device_, [&](Database& database, const CachedDeviceKeys& keys) {
        return cache::local_vault::modify(database, keys, user_id, change, setting_.clock.utc_ms());
    })));
}

// Must be called without the key manager lock, as a password makes it slow. The device key is
// fetched for either kind of vault, and open_local_vault decides whether it is needed.
Result<crypto::SecureBytes, Refusal> LocalVaults::open(const LocalVaultRecord& record, Password password) {
    password = optional_password(std::move(password));
    const auto device_key = TRY(local_vault_device_key());
    return off_runtime([&] { return open_local_vault(record, password, device_key.as_array()); });
}

template <class Work>
std::invoke_result_t<Work> LocalVaults::off_runtime(Work work) {
    // Announces the slow work before it starts. The work then runs here, on the calling thread.
    setting_.key_work_begins();
    try {
        return work();
    } catch (const std::exception& fault) {
        return Fail(fmt::format("Key derivation failed: {}", fault.what()));
    }
}

} // namespace velith::accounts
