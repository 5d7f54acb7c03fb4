#pragma once

#include "account_scope/key_manager.h"
#include "error/refusal.h"
#include "utils/result.h"
#include "utils/secret.h"
#include "vault/envelope.h"

#include <optional>
#include <string>

namespace velith::account_scope {

// Seals the payload for the signed-in account, as it is. The caller has checked that it is the right one.
Result<vault::SealedFields, Refusal>
create_vault_entry_with(const KeyManager& keys, const SecureString& payload_json, const std::string& entry_id,
                        const std::optional<std::string>& personal_workspace_id);

} // namespace velith::account_scope
