#pragma once

#include "crypto/envelope.h"
#include "vault/entries/entry.h"

namespace velith::vault {

// For keys and identities.
Result<DecryptedVaultEntry, VaultError> decrypt_entry(RecordKind kind, const EncryptedRecord& record,
                                                      const std::variant<PersonalVault, TeamVault>& vault);

} // namespace velith::vault
