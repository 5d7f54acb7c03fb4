/*
 * Seals the data key under a fresh random key that is given out as a mnemonic, and opens it again
 * from that mnemonic with the stored blob and nonce.
 */
#include "crypto/recovery.h"

#include "crypto/bip39.h"
#include "crypto/primitives.h"

namespace velith::crypto {

namespace {

// Bound into the seal on both sides: with a different text, existing recovery blobs would no
// longer open.
constexpr std::string_view recovery_aad = "recovery_wrap";

} // namespace

Result<RecoveryKeyResult, CryptoError> generate_recovery_key(KeyView dek) {
    const auto key = random_key();
    const auto nonce = random_nonce();
    auto sealed = TRY(chacha20poly1305_encrypt(dek, key.as_array(), nonce, recovery_aad));
    return RecoveryKeyResult{to_mnemonic(key), std::move(sealed), nonce};
}

Result<SecureBytes, CryptoError> recover_dek_with_recovery_key(std::string_view mnemonic,
                                                               ByteView recovery_blob, const Nonce& nonce) {
    const auto key = from_mnemonic(mnemonic);
    if (!key)
        return Fail(CryptoError::RecoveryKey("Invalid recovery key: " + key.error()));
    // A mnemonic can decode properly and still hold fewer or more than the 32 bytes that the
    // cipher's key needs.
    if (key->size() != KeyView::extent)
        return Fail(CryptoError::RecoveryKey("Invalid recovery key length"));
    auto dek = TRY(chacha20poly1305_decrypt(recovery_blob, key->as_array(), nonce, recovery_aad));
    if (dek.size() != KeyView::extent)
        return Fail(CryptoError::RecoveryKey("Decrypted DEK has invalid length"));
    return dek;
}

} // namespace velith::crypto
