/*
 * Opens the account's two private keys with the session's data key and gives out their public
 * halves, either plain or as a list signed with the Ed25519 key. Both functions get the signing
 * key first, which also checks the user. They differ when the X25519 key doesn't open: one answers
 * with nothing, the other fails.
 */
#include "key_manager/signed_keys.h"

#include "crypto/agreement.h"
#include "utils/log.h"

namespace velith::key_manager {

Result<std::optional<OwnPublicKeys>, Refusal> own_public_keys(const KeyManager& keys,
                                                              const std::string& user_id,
                                                              const std::string& sealed_key,
                                                              const std::string& nonce) {
    // This fails unless the user is signed in, so session() can be dereferenced on the next line.
    const auto signing = TRY(keys.session_signing_key(user_id));
    const auto x25519 = crypto::decrypt_x25519_private_key(sealed_key, nonce, keys.session()->dek.as_array());
    if (!x25519) {
        log::warn("[KT] the sealed X25519 key does not open: {}", x25519.error().user_message());
        // An empty value, not a failure: the caller can tell this from a missing signing key or a
        // wrong account.
        return std::nullopt;
    }
    // Both public keys are computed from the opened private keys, so they belong to what the
    // account really holds.
    return OwnPublicKeys{signing.public_key(), crypto::x25519_public_key(x25519->as_array())};
}

Result<crypto::SignedKeyList, Refusal> signed_key_list_for(const KeyManager& keys, const std::string& user_id,
                                                           const std::string& sealed_key,
                                                           const std::string& nonce,
                                                           std::int64_t created_at) {
    const auto signing = TRY(keys.session_signing_key(user_id));
    const auto x25519 = crypto::decrypt_x25519_private_key(sealed_key, nonce, keys.session()->dek.as_array());
    if (!x25519) {
        log::warn("[KeyManager] km_signed_key_list: key exchange key does not open with this vault's key");
        // Without the X25519 key there is nothing to sign, so here it is a failure.
        return Fail(x25519.error());
    }
    return crypto::sign_signed_key_list(signing, user_id, crypto::x25519_public_key(x25519->as_array()),
                                        created_at);
}

} // namespace velith::key_manager
