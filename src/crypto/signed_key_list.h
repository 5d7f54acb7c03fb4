#pragma once

#include "crypto/ed25519.h"
#include "utils/result.h"

#include <string>

// An account's two public keys, for signatures and for key agreement, signed with the first.
namespace velith::crypto {

struct SignedKeyList {
    std::string data; // the canonical text, as it was signed
    std::string signature;
};
BOOST_DESCRIBE_STRUCT(SignedKeyList, (), (data, signature))

struct VerifiedKeys {
    PublicKey signing_public_key;
    PublicKey x25519_public_key;
    std::int64_t createdAt = 0;
};

std::string canonical_data(std::string_view user_id, const PublicKey& signing_public_key,
                           const PublicKey& x25519_public_key, std::int64_t created_at);
Result<SignedKeyList, std::string> sign_signed_key_list(const SigningKey& key, std::string_view user_id,
                                                        const PublicKey& x25519_public_key,
                                                        std::int64_t created_at);
// Every refusal gives the same text. A list that isn't canonical is refused whatever its signature says.
Result<VerifiedKeys, std::string> verify_signed_key_list(const SignedKeyList& list,
                                                         std::string_view expected_user_id);

} // namespace velith::crypto
