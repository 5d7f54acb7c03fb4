/*
 * Describes failures of cryptographic work, with one text for the log and one for the user. A
 * wrong key length carries two numbers and has its own function; the other variants are made by a
 * generated function from a single string.
 */
#pragma once

#include "error/described.h"

namespace velith {

// The last two strings of InvalidKeyLength name its details for `debug()`, in the order in which
// they are passed. InvalidKey, InvalidNonce, InvalidCiphertext and Base64Decode have no user text,
// so what a caller passes as their detail is also shown to the user.
#define VELITH_CRYPTO_ERRORS(TEXT, BARE, OWN)                                                                \
    TEXT(EncryptionFailed, "Encryption failed: {}", "Encryption failed.")                                    \
    TEXT(DecryptionFailed, "Decryption failed: {}", "Decryption failed. The password may be incorrect.")     \
    OWN(InvalidKeyLength, "Invalid key length: expected {}, got {}",                                         \
        "Invalid key length: expected {} bytes, got {}.", "expected", "got")                                 \
    TEXT(KeyNotFound, "Key not found: {}", "Key '{}' not found.")                                            \
    TEXT(KeyNotLoaded, "Key not loaded: {}", "Key '{}' is not loaded. Please log in first.")                 \
    TEXT(InvalidKey, "Invalid key: {}", "")                                                                  \
    TEXT(InvalidNonce, "Invalid nonce: {}", "")                                                              \
    TEXT(Argon2, "Argon2 error: {}", "Password processing failed.")                                          \
    TEXT(KeyDerivationFailed, "Key derivation failed: {}", "Key derivation failed.")                         \
    TEXT(InvalidCiphertext, "Invalid ciphertext format: {}", "")                                             \
    TEXT(Base64Decode, "Base64 decoding failed: {}", "")                                                     \
    TEXT(RecoveryKey, "Recovery key error: {}", "Recovery key operation failed.")                            \
    TEXT(Vault, "Vault error: {}", "Vault operation failed.")

class CryptoError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(CryptoError, VELITH_CRYPTO_ERRORS)

    static CryptoError InvalidKeyLength(std::uint64_t expected, std::uint64_t got) {
        // For 32 and 16 the display text is `Invalid key length: expected 32, got 16`, and
        // `debug()` gives `InvalidKeyLength { expected: 32, got: 16 }`.
        return CryptoError(Kind::InvalidKeyLength, {std::to_string(expected), std::to_string(got)});
    }
};

} // namespace velith
