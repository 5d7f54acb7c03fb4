/*
 * Declares how a host's record is opened, with the key of a personal vault or with that of a team.
 */
#pragma once

#include "crypto/envelope.h"
#include "hosts/types.h"
#include "team_keys/team_key_manager.h"

namespace velith::hosts {

using EncryptedHostEntry = vault::EncryptedRecord;

Result<DecryptedSshHost, VaultError>
decrypt_host_entry(const EncryptedHostEntry& entry, const crypto::SecureBytes& dek, std::string_view user_id);
// Also sets the host's teamId to `team_id`, which decrypt_host_entry doesn't do.
Result<DecryptedSshHost, VaultError> decrypt_team_host_entry(const EncryptedHostEntry& entry,
                                                             const teams::TeamKeyManager& team_keys,
                                                             const std::string& team_id);

} // namespace velith::hosts
