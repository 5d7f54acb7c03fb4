/*
 * Opens an account's sealed X25519 private key and turns it, with another account's public key,
 * into a symmetric key through key agreement and HKDF.
 */
#include "crypto/peer_key.h"

#include "crypto/agreement.h"
#include "crypto/primitives.h"

namespace velith::crypto {

Result<SecureBytes, CryptoError> OwnAgreementKey::open() const {
    return decrypt_x25519_private_key(sealed, nonce, dek);
}

Result<SecureBytes, CryptoError> derive_peer_key(const SecureBytes& own_private_key, const PublicKey& peer,
                                                 std::string_view info) {
    const auto secret = x25519_shared_secret(own_private_key.as_array(), peer);
    if (!secret)
        return Fail(
            CryptoError::KeyDerivationFailed("Peer public key is not contributory (small-order point)"));
    // The raw shared secret is never handed out; different `info` texts give independent keys from
    // the same pair of accounts.
    return hkdf_sha256(*secret, info);
}

} // namespace velith::crypto
