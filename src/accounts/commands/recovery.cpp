/*
 * Makes recovery keys and signs recovery proofs, with the data key taken from one of two places.
 * For a signed-in user it comes from the KeyManagerState session, which is used only after
 * require_user has passed and while the same lock is held. For a user who is still recovering,
 * km_recover_dek_into_pending must come first: it opens the data key with the recovery key and
 * files it under a flow id, where km_sign_recovery_proof_pending finds it. Neither path returns
 * the data key to the caller.
 */
#include "crypto/recovery.h"

#include "accounts/account_secret.h"
#include "accounts/commands/commands.h"
#include "crypto/recovery_proof.h"
#include "key_manager/pending_export_keys.h"
#include "utils/base64.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

struct BoundRecoveryProofKey {
    std::string publicKey; // in Base64, as is the next
    // Stays empty when the account has no signing key or the key can't be used. The public key is
    // given in either case.
    std::optional<std::string> signature;
};
BOOST_DESCRIBE_STRUCT(BoundRecoveryProofKey, (), (publicKey, signature))

// The proof that the user knows the password. It is given now or, for the recovery key that is made while the
// account is set up, kept from the login just before.
Result<CurrentSecretProof, Refusal> current_secret(key_manager::KeyManagerState& keys,
                                                   const std::string& user_id,
                                                   std::optional<CurrentSecretProof> current,
                                                   const std::optional<std::string>& setup_flow_id) {
    // Exactly one of the two must be given. With both or with neither the two sides are equal and
    // the call is refused, so there is no doubt about which proof counts.
    if (current.has_value() == setup_flow_id.has_value())
        return Fail("Your password could not be confirmed");
    if (current)
        return std::move(*current);
    // The grant is asked for by flow and by user, so a flow id alone is not enough. The lock lasts
    // for this statement only.
    auto export_key = keys.lock()->take_setup_grant(*setup_flow_id, user_id);
    if (!export_key)
        return Fail("Confirm your password to create your recovery key");
    return CurrentSecretProof{std::move(*export_key)};
}

Result<crypto::RecoveryKeyResult, Refusal>
km_generate_recovery_key(const shell::App& app, key_manager::KeyManagerState& keys,
                         std::optional<CurrentSecretProof> current,
                         const std::optional<std::string>& setup_flow_id) {
    constexpr std::string_view command = "km_generate_recovery_key";
    log::info("[KeyManager] {}: Starting recovery key generation", command);
    const auto user_id = TRY(key_manager::signed_in_user(keys));
    const auto secret = TRY(current_secret(keys, user_id, std::move(current), setup_flow_id));
    // Fetched before the lock is taken, so that no other command has to wait for the server.
    const auto wrap = TRY(fetch_server_dek_wrap(app, user_id));
    const auto manager = keys.lock();
    // The user was read before the fetch and may have signed out or changed since. From here on
    // the lock is held to the end, so the secret is checked against the same session whose key
    // goes into the recovery key.
    TRY(manager->require_user(user_id));
    TRY(verify_current_secret(*manager, secret, wrap));
    auto recovery = crypto::generate_recovery_key(manager->session()->dek.as_array());
    if (!recovery) {
        log::error("[KeyManager] {}: Failed to generate recovery key: {}", command,
                   recovery.error().display());
        return Fail(recovery.error());
    }
    log::info("[KeyManager] {}: Recovery key generated for user: {}", command, user_id);
    return std::move(*recovery);
}

Result<void, Refusal> km_recover_dek_into_pending(key_manager::PendingExportKeyState& pending,
                                                  const std::string& flow_id,
                                                  const SecureString& recovery_key_mnemonic,
                                                  const Bytes& recovery_blob, const Bytes& recovery_nonce) {
    log::info("[KeyManager] km_recover_dek_into_pending: flow_id={}", flow_id);
    // The bytes come from the caller in any length. With 11 or 13 of them there is no nonce, and
    // the call ends before the recovery key is tried.
    const auto nonce = crypto::as_fixed<crypto::Nonce>(recovery_nonce);
    if (!nonce)
        return Fail("Nonce must be exactly 12 bytes");
    auto dek =
        TRY(crypto::recover_dek_with_recovery_key(recovery_key_mnemonic.view(), recovery_blob, *nonce));
    // Reached only when the recovery key has opened the blob, so a failed attempt leaves nothing
    // new under this flow id.
    pending.lock()->store_recovered_dek(flow_id, std::move(dek));
    return {};
}

Result<std::string, Refusal> km_sign_recovery_proof(key_manager::KeyManagerState& keys,
                                                    const std::string& user_id, const std::string& purpose,
                                                    const std::string& challenge) {
    const auto manager = keys.lock();
    TRY(manager->require_user(user_id));
    return base64::encode(
        TRY(crypto::sign_proof(manager->session()->dek.as_array(), user_id, purpose, challenge)));
}

Result<std::string, Refusal> km_sign_recovery_proof_pending(key_manager::PendingExportKeyState& pending,
                                                            const std::string& flow_id,
                                                            const std::string& user_id,
                                                            const std::string& purpose,
                                                            const std::string& challenge) {
    // The lock ends with this statement. The signing below works on the local dek and holds up no
    // one. An unknown flow fails here.
    const auto dek = TRY(pending.lock()->recovered_dek(flow_id));
    return base64::encode(TRY(crypto::sign_proof(dek.as_array(), user_id, purpose, challenge)));
}

Result<std::string, Refusal> km_recovery_proof_public_key(key_manager::KeyManagerState& keys,
                                                          const std::string& user_id) {
    const auto manager = keys.lock();
    TRY(manager->require_user(user_id));
    return base64::encode(crypto::proof_public_key(manager->session()->dek.as_array(), user_id));
}

// An account without a signing key gets no signature.
Result<BoundRecoveryProofKey, Refusal> km_bound_recovery_proof_public_key(key_manager::KeyManagerState& keys,
                                                                          const std::string& user_id) {
    const auto manager = keys.lock();
    TRY(manager->require_user(user_id));
    // Derived from the data key and the user id, the same inputs as in
    // km_recovery_proof_public_key, so both commands give the same public key.
    const auto proof_key = crypto::proof_public_key(manager->session()->dek.as_array(), user_id);
    BoundRecoveryProofKey bound{base64::encode(proof_key), {}};
    if (!manager->session()->signing_key)
        return bound;
    // A signing key that can't be used costs only the signature: the public key is still returned,
    // with a warning in the log. If the key is usable but signing itself fails, TRY ends the whole
    // command instead.
    if (const auto key = manager->session_signing_key(user_id))
        bound.signature = base64::encode(TRY(crypto::sign_binding(*key, user_id, proof_key)));
    else
        log::warn("[KeyManager] km_bound_recovery_proof_public_key: signing key unusable: {}", key.error());
    return bound;
}

} // namespace

void register_recovery_commands(shell::Commands& commands) {
    commands.add("km_generate_recovery_key", km_generate_recovery_key);
    commands.add("km_recover_dek_into_pending", km_recover_dek_into_pending);
    commands.add("km_sign_recovery_proof", km_sign_recovery_proof);
    commands.add("km_sign_recovery_proof_pending", km_sign_recovery_proof_pending);
    commands.add("km_recovery_proof_public_key", km_recovery_proof_public_key);
    commands.add("km_bound_recovery_proof_public_key", km_bound_recovery_proof_public_key);
}

} // namespace velith::accounts
