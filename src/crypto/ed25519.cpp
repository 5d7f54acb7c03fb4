/*
 * Thin layer over libsodium, in which the constructor expands the seed once and sign() uses the
 * stored result.
 */
#include "crypto/ed25519.h"

#include <sodium.h>

namespace velith::crypto {

// The secret needs its full size before libsodium writes into it.
SigningKey::SigningKey(KeyView seed) : secret_(crypto_sign_SECRETKEYBYTES) {
    crypto_sign_seed_keypair(public_key_.data(), secret_.data(), seed.data());
}

Signature SigningKey::sign(ByteView message) const {
    Signature signature;
    crypto_sign_detached(signature.data(), nullptr, message.data(), message.size(), secret_.data());
    return signature;
}

bool is_valid_public_key(const PublicKey& key) {
    // libsodium's test also refuses points of small order and points outside the main subgroup.
    return crypto_core_ed25519_is_valid_point(key.data()) == 1;
}

bool verify_signature(const PublicKey& key, ByteView message, const Signature& signature) {
    return crypto_sign_verify_detached(signature.data(), message.data(), message.size(), key.data()) == 0;
}

} // namespace velith::crypto
