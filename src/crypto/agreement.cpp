/*
 * Creates X25519 key pairs whose private half is returned only sealed, opens such halves again,
 * and computes public keys and shared secrets with libsodium.
 */
#include "crypto/agreement.h"

#include "crypto/primitives.h"
#include "crypto/private_key_seal.h"
#include "utils/base64.h"
#include "utils/log.h"

#include <sodium.h>

namespace velith::crypto {

namespace {

// Sealing and opening must pass the same text, as the cipher authenticates it. If it changes,
// private keys sealed before no longer open.
constexpr std::string_view seal_aad = "x25519_private_key";

} // namespace

Result<X25519KeyPair, CryptoError> generate_x25519_keypair(KeyView dek) {
    log::info("[Teams] Generating X25519 keypair");
    // Random bytes will do as a private key, because X25519 fixes the required bits itself during
    // the multiplication.
    const auto key = random_key();
    const auto nonce = random_nonce();
    const auto sealed = TRY(chacha20poly1305_encrypt(key, dek, nonce, seal_aad));
    log::debug("[Teams] X25519 keypair generated successfully");
    return X25519KeyPair{base64::encode(x25519_public_key(key.as_array())), base64::encode(sealed),
                         base64::encode(nonce)};
}

Result<SecureBytes, CryptoError> decrypt_x25519_private_key(std::string_view sealed_key,
                                                            std::string_view nonce, KeyView dek) {
    log::debug("[Teams] Decrypting X25519 private key");
    return open_private_key(sealed_key, nonce, dek, seal_aad, "Invalid private key length");
}

std::array<std::uint8_t, 32> x25519_public_key(KeyView private_key) {
    std::array<std::uint8_t, 32> public_key;
    crypto_scalarmult_base(public_key.data(), private_key.data());
    return public_key;
}

std::optional<SecureBytes> x25519_shared_secret(KeyView private_key, KeyView public_key) {
    SecureBytes shared(crypto_scalarmult_BYTES);
    // libsodium returns non-zero for an all-zero result, which then never reaches the caller as a
    // secret.
    if (crypto_scalarmult(shared.data(), private_key.data(), public_key.data()) != 0)
        return std::nullopt;
    return shared;
}

} // namespace velith::crypto
