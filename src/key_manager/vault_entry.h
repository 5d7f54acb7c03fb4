#pragma once

#include "crypto/envelope.h"
#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <optional>
#include <string>

// Seals a new record of the vault: a host, a folder, a key or an identity. It is unrelated to
// keychain/vault_entry.h.
namespace velith::key_manager {

// Seals the payload for the signed-in account, as it is. The caller has checked that this is the right
// account.
Result<vault::SealedFields, Refusal>
create_vault_entry_with(const KeyManager& keys, const SecureString& payload_json, const std::string& entry_id,
                        const std::optional<std::string>& personal_workspace_id);

} // namespace velith::key_manager
