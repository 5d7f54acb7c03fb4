/*
 * Creates, opens and uses an account's Ed25519 signing key, which is stored only as a seed sealed
 * under the data key. Opening rebuilds the whole key from that seed, and `sign_entry` does so for
 * each signature. The signed message of an entry is built in one place, which verification in
 * sharing.cpp uses too.
 */
#include "crypto/signing.h"

#include "crypto/length_prefixed.h"
#include "crypto/primitives.h"
#include "crypto/private_key_seal.h"
#include "utils/base64.h"
#include "utils/log.h"

#include <fmt/core.h>

namespace velith::crypto {

namespace {

// Authenticated with each sealed seed, both when sealing and when opening; a changed text would
// make every stored signing key unreadable.
constexpr std::string_view seal_aad = "ed25519_signing_key";

} // namespace

Result<SigningKeyPair, CryptoError> generate_ed25519_keypair(KeyView dek) {
    log::info("[Signing] Generating Ed25519 keypair");
    // The 32-byte seed is the private key: it alone is sealed, and the public key is computed from
    // it.
    const auto seed = random_key();
    const auto nonce = random_nonce();
    const auto sealed = TRY(chacha20poly1305_encrypt(seed, dek, nonce, seal_aad));
    log::debug("[Signing] Ed25519 keypair generated successfully");
    return SigningKeyPair{base64::encode(SigningKey(seed.as_array()).public_key()), base64::encode(sealed),
                          base64::encode(nonce)};
}

Result<SigningKey, CryptoError> open_signing_key(std::string_view sealed_key, std::string_view nonce,
                                                 KeyView dek) {
    const auto seed = TRY(open_private_key(sealed_key, nonce, dek, seal_aad, "Invalid signing key length"));
    return SigningKey(seed.as_array());
}

std::optional<std::string> sealed_signing_public_key(std::string_view sealed_key, std::string_view nonce,
                                                     KeyView dek) {
    // A wrong data key, a damaged seal and a bad nonce all end as nothing, since the error is
    // dropped.
    const auto key = open_signing_key(sealed_key, nonce, dek);
    if (!key)
        return std::nullopt;
    return base64::encode(key->public_key());
}

// Each field goes in with its length, so bytes can't move from one field to the next unnoticed.
// The order is part of the format: another order invalidates the existing signatures.
Bytes build_signed_message(const EntryToSign& entry) {
    return length_prefixed({entry.entryId, entry.userId, entry.cekVersion, entry.encryptedCek, entry.cekNonce,
                            entry.encryptedPayload, entry.payloadNonce, entry.payloadAad});
}

Result<std::string, CryptoError> sign_entry(std::string_view sealed_key, std::string_view nonce, KeyView dek,
                                            const EntryToSign& entry) {
    log::debug("[Signing] Signing entry: {}", entry.entryId);
    // The key is opened for this one signature and goes away with the function, also when it
    // returns early.
    const auto key = TRY(open_signing_key(sealed_key, nonce, dek));
    auto signature = base64::encode(key.sign(build_signed_message(entry)));
    log::debug("[Signing] Entry signed successfully: {}", entry.entryId);
    return signature;
}

} // namespace velith::crypto
