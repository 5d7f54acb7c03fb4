/*
 * Turns a freshly given password proof into an AccountConfirmed, which later calls can check
 * against the current session. A cloud proof has to open the server's sealed data key, and a local
 * password has to open the vault on this device; either way the key found is compared with the
 * session's. The slow part runs without the key manager's lock, so the account is checked again
 * once the lock is held.
 */
#include "accounts/account_secret.h"

#include "accounts/local_vaults/local_vaults.h"
#include "crypto/decode_exact.h"
#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "key_manager/export_key_login.h"
#include "utils/base64.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

// Several different failures share this text, so the page can't tell them apart.
constexpr char not_confirmed[] = "Your password could not be confirmed";

Result<AccountConfirmed, Refusal> confirm_at_server(const shell::App& app, const std::string& user_id,
                                                    const CurrentSecretProof& proof) {
    auto& keys = *app.state<key_manager::KeyManagerState>();
    // This lock ends with the statement, before the wait for the server. The early check avoids a
    // request for an account that isn't signed in.
    TRY(keys.lock()->require_user(user_id));
    const auto wrap = TRY(fetch_server_dek_wrap(app, user_id));
    const auto manager = keys.lock();
    // The account may have changed during the wait. From this check on the lock is kept, so the
    // proof is compared with, and the confirmation made from, one and the same session.
    TRY(manager->require_user(user_id));
    TRY(verify_current_secret(*manager, proof, wrap));
    return AccountConfirmed::for_session(*manager, user_id);
}

Result<AccountConfirmed, Refusal> confirm_on_device(const shell::App& app, const std::string& user_id,
                                                    LocalPasswordProof proof) {
    auto& vaults = *app.state<LocalVaults>();
    TRY(vaults.require_still_local(user_id));
    const auto dek = TRY(vaults.open_local_vault_with(user_id, std::move(proof.password)));
    const auto manager = app.state<key_manager::KeyManagerState>()->lock();
    // The vault was opened without the key manager's lock, so its key still has to be matched with
    // the session that is current now.
    TRY(confirm_opened_local_vault(*manager, user_id, dek));
    return AccountConfirmed::for_session(*manager, user_id);
}

} // namespace

Result<AccountConfirmed, Refusal> AccountConfirmed::for_session(const key_manager::KeyManager& keys,
                                                                const std::string& user_id) {
    TRY(keys.require_session());
    AccountConfirmed confirmed;
    confirmed.user_id_ = user_id;
    confirmed.dek_version_ = keys.session()->dek_version;
    confirmed.owner_epoch_ = keys.owner_epoch();
    // Keeps a digest, so that a confirmation doesn't carry the data key itself.
    confirmed.dek_digest_ = crypto::SecureBytes(crypto::sha256(keys.session()->dek));
    return confirmed;
}

Result<void, Refusal> AccountConfirmed::require_current(const key_manager::KeyManager& keys,
                                                        const std::string& user_id) const {
    TRY(keys.require_user(user_id));
    // Builds a confirmation from the present session and compares all four fields. One given at
    // owner epoch 7 is refused at epoch 8, even if the user and the key are the same.
    if (TRY(for_session(keys, user_id)) != *this)
        return Fail(not_confirmed);
    return {};
}

Result<void, Refusal> verify_current_secret(const key_manager::KeyManager& keys,
                                            const CurrentSecretProof& proof, const ServerDekWrap& wrap) {
    const auto* session = TRY(keys.require_session());
    const auto export_key = TRY(key_manager::decode_export_key(proof.exportKey, "verify_current_secret"));
    const auto sealed = base64::decode(wrap.encryptedDek);
    const auto nonce = crypto::decode_exact<crypto::Nonce>(wrap.dekNonce);
    if (!sealed || !nonce)
        return Fail(not_confirmed);
    const auto dek = crypto::derive_kek_and_unwrap_dek_from_export_key(
        export_key, *sealed, *nonce, {session->user_id, session->dek_version});
    if (!dek)
        return Fail(not_confirmed);
    // Opening the wrap isn't enough: the key inside must also be the one the session is using.
    if (*dek != session->dek) {
        log::warn("[KeyManager] verify_current_secret: the proof opens another DEK");
        return Fail(not_confirmed);
    }
    return {};
}

Result<AccountConfirmed, Refusal> confirm_account_secret(const shell::App& app, const std::string& user_id,
                                                         AccountSecretProof proof) {
    if (auto* local = std::get_if<LocalPasswordProof>(&proof))
        return confirm_on_device(app, user_id, std::move(*local));
    return confirm_at_server(app, user_id, std::get<CurrentSecretProof>(proof));
}

} // namespace velith::accounts
