/*
 * Declares how sealed host key records are opened, with a personal key or a team's, and how their
 * decrypted JSON is parsed.
 */
#pragma once

#include "error/vault_error.h"
#include "fingerprints/types.h"
#include "team_keys/team_key_manager.h"

namespace velith::fingerprints {

// Neither of these checks the record's host name hash or its version numbers.
Result<FingerprintInfo, VaultError> decrypt_fingerprint_record(const EncryptedFingerprintRecord& record,
                                                               const crypto::SecureBytes& dek);
// The key is looked up by `team_id`, not by the record's own `teamId`.
Result<FingerprintInfo, VaultError> decrypt_team_fingerprint_record(const EncryptedFingerprintRecord& record,
                                                                    const teams::TeamKeyManager& team_keys,
                                                                    const std::string& team_id);

// Text that can't be read as JSON gives InvalidPayload.
Result<DecryptedFingerprintPayload, VaultError> parse_fingerprint_payload(std::string_view payload);

} // namespace velith::fingerprints
