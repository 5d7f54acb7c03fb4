/*
 * Decodes a Base64 key and nonce, then decrypts the key under the account's data key. Each step
 * returns its own error, and the caller supplies the message for a key of the wrong length.
 */
#include "crypto/private_key_seal.h"

#include "crypto/primitives.h"
#include "utils/base64.h"

namespace velith::crypto {

Result<SecureBytes, CryptoError> open_private_key(std::string_view sealed_key, std::string_view nonce,
                                                  KeyView dek, std::string_view aad,
                                                  const char* wrong_length) {
    const auto sealed = base64::decode(sealed_key);
    if (!sealed)
        return Fail(CryptoError::DecryptionFailed("Invalid Base64: " + sealed.error().detail()));
    const auto nonce_bytes = base64::decode(nonce);
    if (!nonce_bytes)
        return Fail(CryptoError::DecryptionFailed("Invalid nonce Base64: " + nonce_bytes.error().detail()));
    const auto fixed_nonce = as_fixed<Nonce>(*nonce_bytes);
    if (!fixed_nonce)
        return Fail(CryptoError::DecryptionFailed("Invalid nonce length"));
    auto key = TRY(chacha20poly1305_decrypt(*sealed, dek, *fixed_nonce, aad));
    // Decryption proves that the bytes are authentic, not that they are a key, so the length needs
    // a check of its own.
    if (key.size() != KeyView::extent)
        return Fail(CryptoError::DecryptionFailed(wrong_length));
    return key;
}

} // namespace velith::crypto
