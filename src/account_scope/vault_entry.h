#pragma once

#include "account_scope/key_manager.h"
#include "error/refusal.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string>

namespace velith::account_scope {

// A personal entry as servers and the cache keep it. All but the last text are Base64.
struct CreateVaultEntryResult {
    std::string encryptedCek; // the entry's own key, sealed under the account's
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad; // binds the payload to its account, entry and workspace
};
BOOST_DESCRIBE_STRUCT(CreateVaultEntryResult, (),
                      (encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad))

// Seals the payload for the signed-in account, as it is. The caller has checked that it is the right one.
Result<CreateVaultEntryResult, Refusal>
create_vault_entry_with(const KeyManager& keys, const SecureString& payload_json, const std::string& entry_id,
                        const std::optional<std::string>& personal_workspace_id);

} // namespace velith::account_scope
