/*
 * Holds the one session and decides what survives a sign-in, a sign-out or a change of account.
 * The checks on the user come first and make the later use of the session valid. The signing key
 * stays sealed in the session and is opened anew for each use. A change of owner raises the epoch,
 * by which work that ran without the lock can tell that its result is out of date.
 */
#include "key_manager/key_manager.h"

#include "crypto/signing.h"
#include "utils/log.h"

#include <utility>

namespace velith::key_manager {

namespace {

Result<void, std::string> refuse(std::string_view check, std::string_view user_id,
                                 const std::optional<KeySession>& session) {
    log::warn("[KeyManager] {}: refusing request for user {} (signed in: {})", check, user_id,
              session ? session->user_id : "nobody");
    const std::string who = session ? fmt::format("user {} is signed in", session->user_id)
                                    : std::string("no account is signed in");
    return Fail(fmt::format("Account mismatch: the request is for user {} but {}", user_id, who));
}

} // namespace

Result<const KeySession*, std::string> KeyManager::require_session(std::string_view caller) const {
    // The pointer leads into session_, so it holds only until the next wipe or set_session.
    if (session_)
        return &*session_;
    if (!caller.empty())
        log::error("{}: Not logged in", caller);
    return Fail(std::string("Not logged in"));
}

Result<void, std::string> KeyManager::require_user(std::string_view user_id) const {
    if (!session_ || session_->user_id != user_id)
        return refuse("require_user", user_id, session_);
    return {};
}

Result<void, std::string> KeyManager::require_user_or_signed_out(std::string_view user_id) const {
    // Signed out passes here, unlike in require_user: only another account's session is refused.
    if (session_ && session_->user_id != user_id)
        return refuse("require_user_or_signed_out", user_id, session_);
    return {};
}

void KeyManager::set_session(crypto::SecureBytes dek, std::string user_id, std::int32_t dek_version,
                             std::optional<SealedSigningKey> signing_key) {
    // The comparison needs the old session, so it comes before the wipe. With epoch 4, the same
    // user signing in again leaves it at 4; another user, or a sign-in while nobody is signed in,
    // makes it 5.
    if (session_ && session_->user_id == user_id)
        wipe();
    else
        change_owner(std::nullopt);
    session_ = KeySession{std::move(user_id), std::move(dek), dek_version, clock_.utc_ms() / 1000,
                          std::move(signing_key)};
}

void KeyManager::clear_session_keeping(const std::optional<std::string>& flow_id) {
    // With nobody signed in, the epoch and the scope stay as they are, but leftover grants are
    // still dropped.
    if (session_)
        change_owner(flow_id);
    else
        wipe();
}

void KeyManager::change_owner(const std::optional<std::string>& keep_flow_id) {
    wipe();
    // Raised before the scope is reset, so that the scope gets the new owner's number.
    ++owner_epoch_;
    scope_.reset(owner_epoch_, keep_flow_id);
}

void KeyManager::wipe() {
    session_.reset();
    setup_mark_.reset();
    setup_grant_.reset();
    upgrade_grant_.reset();
}

Result<crypto::SigningKey, std::string> KeyManager::session_signing_key(std::string_view user_id) const {
    TRY(require_user(user_id));
    if (!session_->signing_key)
        return Fail(std::string(signing_key_not_loaded));
    auto key = crypto::open_signing_key(session_->signing_key->sealed, session_->signing_key->nonce,
                                        session_->dek.as_array());
    if (!key)
        return Fail(key.error().user_message());
    return std::move(*key);
}

Result<void, std::string>
KeyManager::set_verified_signing_key(SealedSigningKey key,
                                     const std::optional<std::string>& expected_public_key) {
    TRY(require_session());
    // Getting the public key takes the session's data key, so a key sealed under another one fails
    // here.
    const auto public_key =
        crypto::sealed_signing_public_key(key.sealed, key.nonce, session_->dek.as_array());
    if (!public_key) {
        log::warn("[KeyManager] signing key does not open with this vault's key - refusing");
        return Fail(std::string("Signing key does not belong to this vault"));
    }
    if (expected_public_key && !expected_public_key->empty() && *expected_public_key != *public_key) {
        log::warn("[KeyManager] signing key is not the account's published key - refusing");
        return Fail(std::string("Signing key does not match the account's public key"));
    }
    // Reached only after the checks, so a refused key leaves the earlier one in place.
    session_->signing_key = std::move(key);
    return {};
}

Result<std::string, std::string> signed_in_user(KeyManagerState& state) {
    // The lock lasts until the id has been copied into the result.
    const auto manager = state.lock();
    return TRY(manager->require_session())->user_id;
}

} // namespace velith::key_manager
