#pragma once

#include "crypto/types.h"
#include "error/vault_error.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <boost/describe/class.hpp>
#include <string>

// The user's settings travel between devices as one sealed record, which only the account's data key opens.
namespace velith::settings_sync {

// Ciphertexts and nonces in Base64.
struct EncryptedSettingsRecord {
    std::string userId;
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
};
BOOST_DESCRIBE_STRUCT(EncryptedSettingsRecord, (),
                      (userId, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad))

// The settings exactly as they were sealed; nobody here reads them.
Result<SecureString, VaultError> decrypt_settings_record(const EncryptedSettingsRecord& record,
                                                         const crypto::SecureBytes& data_key,
                                                         const std::string& expected_user_id);

// Like decrypt_settings_record, but logs a failure and gives a text for the user.
Result<SecureString, std::string> settings_decrypt(const EncryptedSettingsRecord& record,
                                                   const crypto::SecureBytes& data_key,
                                                   const std::string& expected_user_id);

} // namespace velith::settings_sync
