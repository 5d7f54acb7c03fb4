#pragma once

#include "crypto/types.h"
#include "error/crypto_error.h"
#include "utils/result.h"

#include <string>
#include <string_view>

// The account's X25519 key (RFC 7748), for which others seal keys. Outside memory it exists only sealed under
// the account's data key.
namespace velith::crypto {

// All three in Base64.
struct X25519KeyPair {
    std::string public_key;
    std::string encrypted_private_key;
    std::string private_key_nonce;
};
BOOST_DESCRIBE_STRUCT(X25519KeyPair, (), (public_key, encrypted_private_key, private_key_nonce))

Result<X25519KeyPair, CryptoError> generate_x25519_keypair(KeyView dek);
Result<SecureBytes, CryptoError> decrypt_x25519_private_key(std::string_view sealed_key,
                                                            std::string_view nonce, KeyView dek);

std::array<std::uint8_t, 32> x25519_public_key(KeyView private_key);

// The key agreement of RFC 7748. Gives nothing when the shared secret is all zeros: a public key of small
// order makes it so, whatever the private key is.
std::optional<SecureBytes> x25519_shared_secret(KeyView private_key, KeyView public_key);

} // namespace velith::crypto
