/*
 * Declares how sealed folder records are opened, with the personal key or a team's.
 */
#pragma once

#include "folders/types.h"
#include "team_keys/team_key_manager.h"

namespace velith::folders {

Result<FolderPayload, VaultError> decrypt_folder_entry(const EncryptedFolderEntry& entry,
                                                       const crypto::SecureBytes& dek,
                                                       std::string_view user_id);
// The key is looked up by `team_id`. The folder commands pass the entry's own `teamId`.
Result<FolderPayload, VaultError> decrypt_team_folder_entry(const EncryptedFolderEntry& entry,
                                                            const teams::TeamKeyManager& team_keys,
                                                            const std::string& team_id);

} // namespace velith::folders
