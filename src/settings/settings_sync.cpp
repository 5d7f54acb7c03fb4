/*
 * Opens an account's sealed settings record in two steps: the data key unwraps the record's own
 * key, and that key decrypts the payload. The owner and the associated data are checked before
 * anything is decoded, so a record for another account fails before a key is used.
 * settings_decrypt runs the same path and turns its typed error into a log line and a text for the
 * user.
 */
#include "settings/settings_sync.h"

#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "utils/base64.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::settings_sync {

namespace {

Result<Bytes, VaultError> decode(const std::string& text, const std::string& name) {
    auto bytes = base64::decode(text);
    if (!bytes)
        return Fail(VaultError::InvalidPayload("Invalid " + name + " Base64: " + bytes.error().display()));
    return std::move(*bytes);
}

Result<crypto::Nonce, VaultError> decode_nonce(const std::string& text, const std::string& name) {
    // Valid Base64 can still decode to the wrong number of bytes, which gets an error of its own.
    const auto nonce = crypto::as_fixed<crypto::Nonce>(TRY(decode(text, name)));
    if (!nonce)
        return Fail(VaultError::InvalidPayload("Invalid " + name + " length"));
    return *nonce;
}

} // namespace

Result<SecureString, VaultError> decrypt_settings_record(const EncryptedSettingsRecord& record,
                                                         const crypto::SecureBytes& data_key,
                                                         const std::string& expected_user_id) {
    if (record.userId != expected_user_id)
        return Fail(VaultError::Crypto("Settings record belongs to another account"));
    const auto entry_id = "settings-" + expected_user_id;
    // For user "u1" the text must be "user_id:u1|entry_id:settings-u1|type:settings|version:1". It
    // is compared whole, so another order of the parts or another version is refused.
    if (record.payloadAad !=
        "user_id:" + expected_user_id + "|entry_id:" + entry_id + "|type:settings|version:1")
        return Fail(VaultError::Crypto("Entry is not this account's settings record"));

    const auto sealed_cek = TRY(decode(record.encryptedCek, "CEK"));
    const auto cek_nonce = TRY(decode_nonce(record.cekNonce, "CEK nonce"));
    const auto sealed_payload = TRY(decode(record.encryptedPayload, "payload"));
    const auto payload_nonce = TRY(decode_nonce(record.payloadNonce, "payload nonce"));

    // The entry id is built from the expected account and not taken from the record.
    const auto cek = crypto::unwrap_personal_cek(sealed_cek, cek_nonce, data_key.as_array(), entry_id);
    if (!cek)
        return Fail(VaultError::Crypto(cek.error().display()));
    // The associated data is authenticated along with the ciphertext, so a change to either makes
    // this fail and never yields altered settings.
    const auto payload =
        crypto::chacha20poly1305_decrypt(sealed_payload, cek->as_array(), payload_nonce, record.payloadAad);
    if (!payload)
        return Fail(VaultError::DecryptionFailed(payload.error().display()));
    const auto settings = as_text(*payload);
    if (const auto checked = text::check_utf8(settings); !checked)
        return Fail(VaultError::InvalidPayload("Invalid UTF-8 in decrypted payload: " + checked.error()));
    return SecureString(settings);
}

Result<SecureString, std::string> settings_decrypt(const EncryptedSettingsRecord& record,
                                                   const crypto::SecureBytes& data_key,
                                                   const std::string& expected_user_id) {
    auto settings = decrypt_settings_record(record, data_key, expected_user_id);
    if (!settings) {
        // The log gets the detailed error, while the caller gets only the wording meant for users.
        log::warn("[SettingsSync] settings_decrypt: {}", settings.error().display());
        return Fail(settings.error().user_message());
    }
    return std::move(*settings);
}

} // namespace velith::settings_sync
