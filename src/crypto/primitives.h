#pragma once

#include "crypto/types.h"
#include "error/crypto_error.h"
#include "utils/result.h"

#include <string_view>

namespace velith::crypto {

Digest sha256(ByteView message);
Digest hmac_sha256(ByteView key, ByteView message);

// HKDF of RFC 5869, with the standard's default salt. A length above 8160 is a fault of the program and
// throws.
SecureBytes hkdf_sha256(ByteView input_key, std::string_view info, std::size_t length = 32);
// Its two steps, extract and expand, for callers with a salt of their own.
SecureBytes hkdf_extract(ByteView salt, ByteView input_key);
SecureBytes hkdf_expand(ByteView pseudo_random_key, std::string_view info, std::size_t length = 32);

// Argon2id of RFC 9106. With the usual parameters it takes about a second.
Result<SecureBytes, CryptoError> argon2id_derive(ByteView password, const Salt& salt,
                                                 const Argon2Params& params);
// The variant of Argon2, for key files of other programs, which choose their own.
enum class Argon2Form : std::uint8_t { d, i, id };
Result<SecureBytes, CryptoError> argon2_derive(Argon2Form form, ByteView password, ByteView salt,
                                               const Argon2Params& params, std::size_t length);

Bytes generate_random_bytes(std::size_t count);
SecureBytes random_key();
Nonce random_nonce();

// ChaCha20-Poly1305 of RFC 8439: the ciphertext with its 16-byte tag. It opens only with the same `aad`,
// which it doesn't contain.
Result<Bytes, CryptoError> chacha20poly1305_encrypt(ByteView plaintext, KeyView key, const Nonce& nonce,
                                                    std::string_view aad);
Result<SecureBytes, CryptoError> chacha20poly1305_decrypt(ByteView ciphertext, KeyView key,
                                                          const Nonce& nonce, std::string_view aad);

} // namespace velith::crypto
