#pragma once

#include "hosts/types.h"
#include "teams/team_key_manager/team_key_manager.h"
#include "vault/envelope.h"

namespace velith::hosts {

using EncryptedHostEntry = vault::EncryptedRecord;

Result<DecryptedSshHost, VaultError>
decrypt_host_entry(const EncryptedHostEntry& entry, const crypto::SecureBytes& dek, std::string_view user_id);
Result<DecryptedSshHost, VaultError> decrypt_team_host_entry(const EncryptedHostEntry& entry,
                                                             const teams::TeamKeyManager& team_keys,
                                                             const std::string& team_id);

} // namespace velith::hosts
