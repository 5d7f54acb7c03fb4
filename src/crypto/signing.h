#pragma once

#include "crypto/ed25519.h"
#include "error/crypto_error.h"
#include "utils/result.h"

#include <optional>
#include <string>

// The account's Ed25519 key. Outside memory it exists only sealed under the account's data key.
namespace velith::crypto {

// All three in Base64.
struct SigningKeyPair {
    std::string public_key;
    std::string encrypted_private_key;
    std::string private_key_nonce;
};
BOOST_DESCRIBE_STRUCT(SigningKeyPair, (), (public_key, encrypted_private_key, private_key_nonce))

Result<SigningKeyPair, CryptoError> generate_ed25519_keypair(KeyView dek);
Result<SigningKey, CryptoError> open_signing_key(std::string_view sealed_key, std::string_view nonce,
                                                 KeyView dek);
// The public key in Base64; nothing when the sealed one doesn't open.
std::optional<std::string> sealed_signing_public_key(std::string_view sealed_key, std::string_view nonce,
                                                     KeyView dek);

// The fields of a shared entry that its owner signs, exactly as they are stored and sent.
struct EntryToSign {
    std::string_view entryId;
    std::string_view userId; // the owner
    std::string_view cekVersion;
    std::string_view encryptedCek;
    std::string_view cekNonce;
    std::string_view encryptedPayload;
    std::string_view payloadNonce;
    std::string_view payloadAad;
};

Bytes build_signed_message(const EntryToSign& entry);
// The signature in Base64.
Result<std::string, CryptoError> sign_entry(std::string_view sealed_key, std::string_view nonce, KeyView dek,
                                            const EntryToSign& entry);

} // namespace velith::crypto
