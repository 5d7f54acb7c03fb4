/*
 * Creates and loads the signed-in account's own key pairs for the page. New private keys are
 * sealed under the session's data key, so both generators need a session and hold the key
 * manager's lock from that check until they return. The signing key is also kept in the key
 * manager, whether it was generated here or handed in by the page, while the X25519 key is only
 * returned.
 */
#include "accounts/commands/commands.h"
#include "crypto/agreement.h"
#include "crypto/signing.h"
#include "key_manager/key_manager.h"
#include "key_manager/signed_keys.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

constexpr char dek_not_loaded[] = "DEK not loaded. Please login first.";

Result<crypto::SigningKeyPair, Refusal> km_generate_signing_keypair(key_manager::KeyManagerState& keys) {
    constexpr std::string_view command = "km_generate_signing_keypair";
    log::info("[KeyManager] {}: Generating Ed25519 keypair", command);
    // Held until the pair is stored, so the session whose data key seals the private key is also
    // the one that keeps it.
    const auto manager = keys.lock();
    if (!manager->session()) {
        log::error("[KeyManager] {}: User not logged in", command);
        return Fail(dek_not_loaded);
    }
    auto pair = crypto::generate_ed25519_keypair(manager->session()->dek.as_array());
    if (!pair) {
        log::error("[KeyManager] {}: Failed: {}", command, pair.error().display());
        return Fail(pair.error());
    }
    // If the key manager refuses the pair, TRY returns its failure and the page never receives the
    // new keys.
    TRY(manager->set_verified_signing_key({pair->encrypted_private_key, pair->private_key_nonce},
                                          pair->public_key));
    log::info("[KeyManager] {}: Keypair generated and stored in state", command);
    // pair is the Result around the keys, so its content is moved out explicitly rather than
    // copied.
    return std::move(*pair);
}

Result<void, Refusal> km_set_signing_key(key_manager::KeyManagerState& keys,
                                         const std::string& encrypted_signing_key,
                                         const std::string& signing_key_nonce,
                                         const std::optional<std::string>& signing_public_key) {
    log::debug("[KeyManager] km_set_signing_key: Setting signing key in session");
    // Empty texts are turned away before the lock is taken. Whether the key fits the session is
    // left to set_verified_signing_key.
    if (encrypted_signing_key.empty() || signing_key_nonce.empty())
        return Fail("Invalid signing key data");
    // The temporary lock lasts until the end of the full expression, so it covers the whole call.
    // The public key may be absent and is passed on as it came.
    return keys.lock()->set_verified_signing_key({encrypted_signing_key, signing_key_nonce},
                                                 signing_public_key);
}

// The session doesn't keep the new key: the page passes it in again, sealed, wherever it is needed.
Result<crypto::X25519KeyPair, Refusal> km_generate_x25519_keypair(key_manager::KeyManagerState& keys) {
    constexpr std::string_view command = "km_generate_x25519_keypair";
    log::info("[KeyManager] {}: Generating X25519 keypair", command);
    // The lock keeps the session in place while its data key is in use, and also for the user id
    // that is logged afterwards.
    const auto manager = keys.lock();
    if (!manager->session()) {
        log::error("[KeyManager] {}: User not logged in", command);
        return Fail(dek_not_loaded);
    }
    log::debug("[KeyManager] {}: Generating keypair for user: {}", command, manager->session()->user_id);
    auto pair = crypto::generate_x25519_keypair(manager->session()->dek.as_array());
    if (!pair) {
        log::error("[KeyManager] {}: Failed to generate keypair: {}", command, pair.error().display());
        return Fail(pair.error());
    }
    log::info("[KeyManager] {}: Keypair generated successfully for user: {}", command,
              manager->session()->user_id);
    return std::move(*pair);
}

// The page supplies the sealed X25519 private key, since the session has no copy of it.
Result<crypto::SignedKeyList, Refusal> km_signed_key_list(key_manager::KeyManagerState& keys,
                                                          const std::string& user_id,
                                                          const std::string& encrypted_x25519_private_key,
                                                          const std::string& x25519_private_key_nonce) {
    // The key manager stays locked until the list is made. The time is passed in whole seconds,
    // rounded down: 1999 ms becomes 1.
    return key_manager::signed_key_list_for(*keys.lock(), user_id, encrypted_x25519_private_key,
                                            x25519_private_key_nonce, system_time().utc_ms() / 1000);
}

} // namespace

void register_account_key_commands(shell::Commands& commands) {
    commands.add("km_generate_signing_keypair", km_generate_signing_keypair);
    commands.add("km_set_signing_key", km_set_signing_key);
    commands.add("km_generate_x25519_keypair", km_generate_x25519_keypair);
    commands.add("km_signed_key_list", km_signed_key_list);
}

} // namespace velith::accounts
