#pragma once

#include "crypto/envelope.h"
#include "vault/entries/entry.h"

namespace velith::vault {

// Decrypts and parses the record of a key or an identity.
Result<DecryptedVaultEntry, VaultError> decrypt_entry(RecordKind kind, const EncryptedRecord& record,
                                                      const std::variant<PersonalVault, TeamVault>& vault);

} // namespace velith::vault
