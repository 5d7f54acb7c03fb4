#pragma once

#include "crypto/types.h"
#include "error/refusal.h"
#include "key_manager/key_manager.h"

#include <boost/describe/class.hpp>

// Signing in to an account of a server: the export key of the password exchange opens the data key that the
// server keeps sealed.
namespace velith::key_manager {

// The account's keys as the server has them. All texts are Base64.
struct UserEncryptionData {
    std::string encryptedDek;
    std::string dekNonce;
    std::string argon2Salt; // unused here, as is the next
    crypto::Argon2Params argon2Params;
    std::int32_t dekVersion = 0;
    std::optional<std::string> encryptedSigningKey;
    std::optional<std::string> signingKeyNonce;
};
BOOST_DESCRIBE_STRUCT(UserEncryptionData, (),
                      (encryptedDek, dekNonce, argon2Salt, argon2Params, dekVersion, encryptedSigningKey,
                       signingKeyNonce))

// Decodes an export key, which must have at least 32 bytes. `operation` names the caller in the log.
Result<crypto::SecureBytes, Refusal> decode_export_key(const SecureString& text, std::string_view operation);

// Returns the key manager with its lock still held. A failure leaves the session as it was.
Result<KeyManagerState::Lock, Refusal> login_with_export_key(KeyManagerState& keys,
                                                             const std::string& user_id,
                                                             const UserEncryptionData& data,
                                                             ByteView export_key);

} // namespace velith::key_manager
