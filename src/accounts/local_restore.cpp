/*
 * Picks an account, collects what the device keeps of it, and opens its session without asking for
 * a password. find_kept does the reading inside one store call and answers on two levels: a
 * CacheError is a failure, while a RestoreReason is an ordinary answer that reaches the page as an
 * unsuccessful result. try_restore_local_session then unwraps the data key with no key manager
 * lock held, takes the lock, checks that the session is still remembered, and only then sets it.
 * The active user is recorded last, after the lock is released.
 */
#include "accounts/local_restore.h"

#include "accounts/slot_scope.h"
#include "cache/secure_state/remembered_sessions.h"
#include "cache/store/store.h"
#include "key_manager/active_user.h"
#include "key_manager/session_key.h"
#include "keychain/account_secrets.h"
#include "utils/log.h"

#include <algorithm>

namespace velith::accounts {

namespace {

using cache::CachedDeviceKeys;
using cache::Database;
using cache::LocalAccountSummary;
using Reason = RestoreReason;

// What this device has of the account, all of it verified.
struct Kept {
    // Holds the wrapped data key, its nonce and its version.
    cache::RememberedSessionRecord remembered;
    cache::VerifiedOfflineSession offline;
    // Found once and used twice: to look up the permit key, and later to unwrap the data key.
    keychain::SlotScope scope;
};

using Found = Result<Kept, Reason>;

// The first check that fails gives the reason, so an inactive account with no remembered session
// is reported as account_inactive. It also serves select_restore_candidate as the test of whether
// an account can be restored at all.
Result<std::string, Reason> check_requested(const std::string& user_id,
                                            const std::vector<LocalAccountSummary>& accounts) {
    const auto account = std::ranges::find(accounts, user_id, &LocalAccountSummary::userId);
    if (account == accounts.end())
        return Fail(Reason::unknown_account);
    if (account->status != "active")
        return Fail(Reason::account_inactive);
    if (!account->remembered)
        return Fail(Reason::no_remembered_session);
    if (!account->hasOfflineSession)
        return Fail(Reason::no_offline_session);
    return user_id;
}

std::optional<Reason> why_not(const cache::OfflineSessionSnapshot& snapshot, std::int32_t dek_version) {
    if (snapshot.status.needsRecovery)
        return Reason::needs_recovery;
    if (snapshot.status.needsSetup)
        return Reason::needs_setup;
    // The remembered session and the snapshot are stored separately and can drift apart. If the
    // snapshot is at version 3 and the remembered key at version 2, that key is not the one the
    // snapshot belongs to.
    if (snapshot.encryptionData.dekVersion != dek_version)
        return Reason::dek_version_mismatch;
    return std::nullopt;
}

// Puts the reason on the inner level. Found then travels as the success value of Result<Found,
// CacheError>, so TRY in the caller doesn't take it for a failure.
Found because(Reason reason) {
    return Found(Fail(reason));
}

// The page gets a reason only where the user can do something about it. Any other error stays a failure.
Result<Found, CacheError> reason_of(const CacheError& error, Reason tampered) {
    if (error.kind() == CacheError::Kind::Corruption)
        return because(tampered);
    // The error is recognised by comparing it with one built from the same text, so this text must
    // stay equal to the one the permit check uses. Otherwise an expired permit would end as a
    // plain failure.
    if (error == CacheError::InvalidState("Offline permit expired"))
        return because(Reason::offline_permit_expired);
    return Fail(error);
}

Result<Found, CacheError> find_kept(Database& database, const CachedDeviceKeys& keys,
                                    keychain::CurrentServers current,
                                    const std::optional<std::string>& requested) {
    const auto state = TRY(load_device_state(database, keys));
    const auto user_id = select_restore_candidate(requested, state, TRY(load_local_accounts(database, keys)));
    if (!user_id)
        return because(user_id.error());

    auto remembered = load_verified_remembered_session(database, keys, *user_id);
    if (!remembered)
        return reason_of(remembered.error(), Reason::remembered_session_tampered);
    // Not a repetition of check_requested: the active user is selected without that check, so its
    // session may well be absent here.
    if (!*remembered)
        return because(Reason::no_remembered_session);

    // Must come before the offline session, whose permit key is looked up by this scope.
    auto scope = TRY(slot_scope_in(database, keys, std::move(current), *user_id));
    auto offline = load_offline_session(database, keys, *user_id, scope);
    if (!offline)
        return reason_of(offline.error(), Reason::offline_session_tampered);
    if (!*offline)
        return because(Reason::no_offline_session);
    if (const auto reason = why_not((*offline)->snapshot, (*remembered)->dekVersion))
        return because(*reason);
    return Found(Kept{std::move(**remembered), std::move(**offline), std::move(scope)});
}

} // namespace

Result<std::string, RestoreReason>
select_restore_candidate(const std::optional<std::string>& requested, const cache::DeviceState& state,
                         const std::vector<LocalAccountSummary>& accounts) {
    // Comes before the request is looked at, so even an account asked for by name is refused when
    // the device state was tampered with.
    if (state.tampered)
        return Fail(Reason::tampered);
    if (requested)
        return check_requested(*requested, accounts);
    // Taken as it is, without check_requested. What it lacks is found out by find_kept.
    if (state.activeUserId)
        return *state.activeUserId;
    const LocalAccountSummary* candidate = nullptr;
    // Goes on after the first match to make sure that it is the only one. With A and C restorable
    // and B inactive, A becomes the candidate, B is passed over, and C ends the search with
    // multiple_local_accounts. With A alone, A is returned.
    for (const auto& account : accounts)
        if (check_requested(account.userId, accounts)) {
            if (candidate)
                return Fail(Reason::multiple_local_accounts);
            candidate = &account;
        }
    if (!candidate)
        return Fail(Reason::no_candidate_user);
    return candidate->userId;
}

Result<std::optional<cache::VerifiedOfflineSession>, CacheError>
load_offline_session(Database& database, const CachedDeviceKeys& keys, const std::string& user_id,
                     const keychain::SlotScope& scope) {
    // A keyring error becomes InvalidState with the keyring's text, so it isn't mistaken for a
    // tampered session.
    const auto pinned_key = keychain::load_offline_permit_key(user_id, scope);
    if (!pinned_key)
        return Fail(CacheError::InvalidState(pinned_key.error()));
    return load_verified_offline_session(database, keys, user_id, *pinned_key);
}

Result<LocalSessionRestoreResult, Refusal>
try_restore_local_session(const shell::App& app, const std::optional<std::string>& requested) {
    auto& device = *app.state<cache::DeviceCache>();
    auto& keys = *app.state<key_manager::KeyManagerState>();
    auto kept = TRY(cache::with_store(device, [&](Database& database, const CachedDeviceKeys& device_keys) {
        return find_kept(database, device_keys, current_servers(app), requested);
    }));
    // Not being able to restore is a normal outcome: the call succeeds, and success stays false
    // beside the reason.
    if (!kept)
        return LocalSessionRestoreResult{.reason = kept.error()};

    // These names refer into kept, which therefore has to stay alive and unmoved until the end.
    const auto& [remembered, offline, scope] = *kept;
    const auto& user_id = remembered.userId;
    // Done before the lock is taken, so that others needn't wait for the unwrapping.
    auto dek = TRY(key_manager::unwrap_sek_session(user_id, scope, remembered.encryptedDekLocal,
                                                   remembered.sekNonce, remembered.dekVersion));
    const auto& encryption = offline.snapshot.encryptionData;
    std::optional<key_manager::SealedSigningKey> signing_key;
    // The sealed key is useless without its nonce, so with either one missing the session is set
    // without a signing key.
    if (encryption.encryptedSigningKey && encryption.signingKeyNonce)
        signing_key = {*encryption.encryptedSigningKey, *encryption.signingKeyNonce};
    log::debug("[SEK Manager] sek_load_session: Loading DEK into KeyManagerState");
    {
        // The account may have been removed meanwhile. Under this lock it can't be.
        const auto manager = keys.lock();
        // Read again only to see whether it is there. The session is still built from the record
        // read earlier. The key manager lock is already held when the store is opened, and it
        // stays held until the session is set.
        const auto still_remembered =
            TRY(cache::with_open_store(device, [&](Database& database, const CachedDeviceKeys& device_keys) {
                return load_verified_remembered_session(database, device_keys, remembered.userId);
            }));
        if (!still_remembered)
            return LocalSessionRestoreResult{.reason = Reason::no_remembered_session};
        manager->set_session(std::move(dek), user_id, remembered.dekVersion, std::move(signing_key));
    }
    log::info("[SEK Manager] sek_load_session: Auto-login successful for user: {}, DEK held by the back end",
              user_id);
    // Stands outside the block above because it is given the whole key manager state rather than
    // the lock.
    TRY(key_manager::cache_set_active_user_verified(keys, device, user_id));
    log::info("[SecureState] Local session restored successfully for user_id={} via remembered session + "
              "verified offline permit",
              user_id);
    return LocalSessionRestoreResult{true, user_id, offline.text, {}};
}

} // namespace velith::accounts
