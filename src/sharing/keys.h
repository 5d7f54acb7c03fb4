#pragma once

#include "crypto/key_hierarchy.h"
#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "kt/served_key.h"
#include "kt/transparency.h"

// The keys that the commands for shares work with.
namespace velith::sharing {

// Copies, so that no lock is held while the cache and the key-transparency log are asked.
struct OwnKeys {
    crypto::SecureBytes dek;
    crypto::SigningKey signing;
};

Result<OwnKeys, Refusal> own_keys(key_manager::KeyManagerState& account, const std::string& user_id);

// Refuses a person's key unless the key-transparency log holds it, or promises to. Teams also accept keys on
// the server's word alone.
Result<void, Refusal> confirm_key(const kt::Transparency& transparency, const std::string& account_id,
                                  const kt::ServedPerson& person);

// Decodes a wrapped content key from Base64.
Result<crypto::CekWrapResult, Refusal> decode_wrap(std::string_view encrypted_cek,
                                                   std::string_view cek_nonce);

} // namespace velith::sharing
