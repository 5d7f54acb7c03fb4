#pragma once

#include "key_manager/key_manager.h"
#include "vault/backup/settings.h"

// The daily backup seals its file to a recipient (see file.h). That takes the recipient's authentication
// secret, which the backup password protects, and nobody is there to type it. So this device keeps a copy of
// the secret that opens only for this account, its data key and this recipient.
namespace velith::vault::backup_auto {

struct AuthWrapKey {
    crypto::SecureBytes key;
    std::string label; // for deriving the key, and the associated data of what it seals
};

AuthWrapKey auth_wrap_key(ByteView dek, std::string_view user_id, std::string_view public_key);

Result<WrappedKey, Refusal> wrap_auth_secret(const key_manager::KeySession& session,
                                             const backup_file::Recipient& recipient, crypto::KeyView secret);
Result<crypto::SecureBytes, Refusal> open_auth_secret(const key_manager::KeySession& session,
                                                      const AutoConfig& settings);

} // namespace velith::vault::backup_auto
