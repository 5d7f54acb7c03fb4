#pragma once

#include "crypto/signed_key_list.h"
#include "error/refusal.h"
#include "key_manager/key_manager.h"

#include <optional>
#include <string>

// The signed-in account's two public keys. The sealed X25519 key comes from the page, in Base64.
namespace velith::key_manager {

struct OwnPublicKeys {
    crypto::PublicKey signing;
    crypto::PublicKey x25519;
};

// Nothing when the account's data key doesn't open the sealed X25519 key.
Result<std::optional<OwnPublicKeys>, Refusal> own_public_keys(const KeyManager& keys,
                                                              const std::string& user_id,
                                                              const std::string& sealed_key,
                                                              const std::string& nonce);

// The time is in seconds since 1970.
Result<crypto::SignedKeyList, Refusal> signed_key_list_for(const KeyManager& keys, const std::string& user_id,
                                                           const std::string& sealed_key,
                                                           const std::string& nonce, std::int64_t created_at);

} // namespace velith::key_manager
