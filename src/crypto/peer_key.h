#pragma once

#include "crypto/ed25519.h"
#include "error/crypto_error.h"
#include "utils/result.h"

#include <string_view>

// What sealing a key for another account needs, for invitations to teams and for shares alike.
namespace velith::crypto {

// The account's X25519 private key as pages hand it in, in Base64, and the data key that opens it.
struct OwnAgreementKey {
    std::string_view sealed;
    std::string_view nonce;
    KeyView dek;

    Result<SecureBytes, CryptoError> open() const;
};

// The key that two accounts have in common for one purpose, which `info` names.
Result<SecureBytes, CryptoError> derive_peer_key(const SecureBytes& own_private_key, const PublicKey& peer,
                                                 std::string_view info);

// Whether the id can stand between the separators of additional authenticated data.
constexpr bool is_plain_id(std::string_view id) {
    return !id.empty() && id.find_first_of("|:") == id.npos;
}

} // namespace velith::crypto
