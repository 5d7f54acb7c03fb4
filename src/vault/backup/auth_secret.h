#pragma once

#include "key_manager/key_manager.h"
#include "vault/backup/settings.h"

// The daily run needs the recipient's authentication secret and has no password to open it with. So a copy is
// kept that opens only for this account, with this data key and beside this recipient.
namespace velith::vault::backup_auto {

struct AuthWrapKey {
    crypto::SecureBytes key;
    std::string label; // of the derivation, and the associated data as well
};

AuthWrapKey auth_wrap_key(ByteView dek, std::string_view user_id, std::string_view public_key);

Result<WrappedKey, Refusal> wrap_auth_secret(const account_scope::KeySession& session,
                                             const backup_file::Recipient& recipient, crypto::KeyView secret);
Result<crypto::SecureBytes, Refusal> open_auth_secret(const account_scope::KeySession& session,
                                                      const AutoConfig& settings);

} // namespace velith::vault::backup_auto
