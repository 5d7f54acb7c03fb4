#pragma once

#include "crypto/types.h"
#include "error/crypto_error.h"
#include "utils/result.h"

#include <string>
#include <variant>

// Keys that are sealed under other keys. Each wrap is bound to what it belongs to: opened for another
// account, entry, team or version it fails exactly as with a wrong key.
namespace velith::crypto {

// A sealed 32-byte key with its tag, and the nonce, which is always kept apart.
struct CekWrapResult {
    Bytes sealed;
    Nonce nonce{};

    bool operator==(const CekWrapResult&) const = default;
};

// Checks the length of a key that comes from outside.
Result<KeyView, CryptoError> checked_key(const SecureBytes& key);

Result<CekWrapResult, CryptoError> wrap_with_aad(ByteView secret, KeyView wrapping_key, std::string_view aad);
// Refuses what isn't a key of 32 bytes.
Result<SecureBytes, CryptoError> unwrap_with_aad(ByteView sealed, const Nonce& nonce, KeyView wrapping_key,
                                                 std::string_view aad);

// For a record's content key under a team's key, or the data key under a session key.
Result<CekWrapResult, CryptoError> wrap_cek(KeyView cek, KeyView wrapping_key);
Result<SecureBytes, CryptoError> unwrap_cek(ByteView sealed, const Nonce& nonce, KeyView wrapping_key);

// The content key of a personal record under the account's data key.
Result<CekWrapResult, CryptoError> wrap_personal_cek(KeyView cek, KeyView dek, std::string_view entry_id);
Result<SecureBytes, CryptoError> unwrap_personal_cek(ByteView sealed, const Nonce& nonce, KeyView dek,
                                                     std::string_view entry_id);

// The additional data with which a team key is wrapped under a member's data key.
struct TekBinding {
    std::string team_id;
    std::string link; // the hash of the key chain's link that brought in this version of the key
    std::int32_t tek_version = 0;

    Result<std::string, CryptoError> aad(std::string_view label) const;
};

struct UnwrappedTek {
    SecureBytes tek;
    bool first_use = false;
};

Result<CekWrapResult, CryptoError> wrap_tek_as(KeyView tek, KeyView dek, const TekBinding& binding,
                                               bool first_use);
Result<UnwrappedTek, CryptoError> unwrap_tek_any(ByteView sealed, const Nonce& nonce, KeyView dek,
                                                 const TekBinding& binding);

// The data key of a vault that lives on this device alone: under a key of the device, or one derived from a
// password.
using DeviceWrap = CekWrapResult;

struct PasswordWrap : CekWrapResult {
    Salt salt{};
    Argon2Params cost;

    bool operator==(const PasswordWrap&) const = default;
};

using LocalVaultWrap = std::variant<DeviceWrap, PasswordWrap>;

Result<DeviceWrap, CryptoError> wrap_dek_with_device_key(KeyView dek, KeyView device_key,
                                                         std::string_view account_id);
Result<SecureBytes, CryptoError> unwrap_dek_with_device_key(const DeviceWrap& wrap, KeyView device_key,
                                                            std::string_view account_id);
Result<PasswordWrap, CryptoError> wrap_dek_with_local_password(KeyView dek, ByteView password,
                                                               std::string_view account_id,
                                                               const Argon2Params& cost);
Result<SecureBytes, CryptoError> unwrap_dek_with_local_password(const PasswordWrap& wrap, ByteView password,
                                                                std::string_view account_id);

// The additional data with which the data key is wrapped for the server, under a key derived from the export
// key of the password exchange.
struct DekWrapBinding {
    std::string user_id;
    std::int32_t dek_version = 0;

    Result<std::string, CryptoError> aad() const;
};

struct EncryptionSetupResult {
    Bytes encryptedDek;
    Nonce dekNonce{};
    Salt argon2Salt{}; // left empty, as is the next: the server's record merely has such fields
    Argon2Params argon2Params;
};
BOOST_DESCRIBE_STRUCT(EncryptionSetupResult, (), (encryptedDek, dekNonce, argon2Salt, argon2Params))

Result<EncryptionSetupResult, CryptoError> setup_encryption_with_export_key(KeyView dek, ByteView export_key,
                                                                            const DekWrapBinding& binding);
Result<SecureBytes, CryptoError> derive_kek_and_unwrap_dek_from_export_key(ByteView export_key,
                                                                           ByteView sealed_dek,
                                                                           const Nonce& nonce,
                                                                           const DekWrapBinding& binding);

} // namespace velith::crypto
