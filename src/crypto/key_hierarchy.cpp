/*
 * Seals keys under other keys with ChaCha20-Poly1305: content keys under the data key or a team
 * key, team keys under the data key, and the data key under a device key or one derived from a
 * password or export key. Wrapping goes through wrap_with_aad, which draws the nonce. Each purpose
 * has its own AAD text, so a wrap made for one doesn't open as another. Unwrapping must build the
 * same text from the same ids and versions, or decryption fails.
 */
#include "crypto/key_hierarchy.h"

#include "crypto/primitives.h"
#include "utils/random.h"

#include <fmt/core.h>

namespace velith::crypto {

namespace {

// These labels are part of what is authenticated. Changing one makes the team keys already wrapped
// with it impossible to open.
constexpr std::string_view tek_label = "tek_wrap";
constexpr std::string_view first_use_tek_label = "tek_wrap_first_use";

// Entry e1 gives "cek_wrap|entry:e1". An empty id would give one text for all entries and so bind
// the key to none.
Result<std::string, CryptoError> personal_cek_aad(std::string_view entry_id) {
    if (entry_id.empty())
        return Fail(CryptoError::InvalidKey("A personal entry key needs its entry id"));
    return fmt::format("cek_wrap|entry:{}", entry_id);
}

std::string device_wrap_aad(std::string_view account_id) {
    return fmt::format("local-vault-device-dek:{}", account_id);
}

std::string password_wrap_aad(std::string_view account_id) {
    return fmt::format("local-vault-dek:{}", account_id);
}

Result<SecureBytes, CryptoError> unwrap_tek_as(ByteView sealed, const Nonce& nonce, KeyView dek,
                                               const TekBinding& binding, std::string_view label) {
    return unwrap_with_aad(sealed, nonce, dek, TRY(binding.aad(label)));
}

// HKDF would turn an empty input into a key as well, and it would be the same one for everybody.
Result<SecureBytes, CryptoError> key_encryption_key(ByteView export_key) {
    if (export_key.empty())
        return Fail(CryptoError::KeyDerivationFailed("exportKey must not be empty"));
    return hkdf_sha256(export_key, "velith-vault-kek");
}

} // namespace

// The length must be tested before a key of unknown origin is used as a fixed-size array.
Result<KeyView, CryptoError> checked_key(const SecureBytes& key) {
    if (key.size() != KeyView::extent)
        return Fail(CryptoError::InvalidKeyLength(KeyView::extent, key.size()));
    return key.as_array();
}

// Draws a new nonce on each call, since two messages under one key and nonce would give away how
// they differ. The nonce is returned because unwrapping needs it. The secret may have any length;
// seal_record passes whole payloads.
Result<CekWrapResult, CryptoError> wrap_with_aad(ByteView secret, KeyView wrapping_key,
                                                 std::string_view aad) {
    const Nonce nonce = random_nonce();
    return CekWrapResult{TRY(chacha20poly1305_encrypt(secret, wrapping_key, nonce, aad)), nonce};
}

Result<SecureBytes, CryptoError> unwrap_with_aad(ByteView sealed, const Nonce& nonce, KeyView wrapping_key,
                                                 std::string_view aad) {
    auto key = TRY(chacha20poly1305_decrypt(sealed, wrapping_key, nonce, aad));
    // Authentic bytes can still have the wrong length, so callers get either a key of the full
    // size or an error.
    TRY(checked_key(key));
    return key;
}

// The text names neither team nor entry, so the wrap depends on the wrapping key alone.
Result<CekWrapResult, CryptoError> wrap_cek(KeyView cek, KeyView wrapping_key) {
    return wrap_with_aad(cek, wrapping_key, "cek_wrap");
}

Result<SecureBytes, CryptoError> unwrap_cek(ByteView sealed, const Nonce& nonce, KeyView wrapping_key) {
    return unwrap_with_aad(sealed, nonce, wrapping_key, "cek_wrap");
}

Result<CekWrapResult, CryptoError> wrap_personal_cek(KeyView cek, KeyView dek, std::string_view entry_id) {
    return wrap_with_aad(cek, dek, TRY(personal_cek_aad(entry_id)));
}

Result<SecureBytes, CryptoError> unwrap_personal_cek(ByteView sealed, const Nonce& nonce, KeyView dek,
                                                     std::string_view entry_id) {
    return unwrap_with_aad(sealed, nonce, dek, TRY(personal_cek_aad(entry_id)));
}

// Team t1 with version 3 and link abc gives "tek_wrap|team_id:t1|tek_version:3|link:abc". Missing
// parts are refused before anything is encrypted or decrypted.
Result<std::string, CryptoError> TekBinding::aad(std::string_view label) const {
    if (team_id.empty())
        return Fail(CryptoError::InvalidKey("A team key needs its team id"));
    if (tek_version <= 0 || link.empty())
        return Fail(CryptoError::InvalidKey("A team key needs its version and chain link"));
    return fmt::format("{}|team_id:{}|tek_version:{}|link:{}", label, team_id, tek_version, link);
}

// The choice of label records the first use inside the wrap itself; unwrap_tek_any learns it from
// the label that fits.
Result<CekWrapResult, CryptoError> wrap_tek_as(KeyView tek, KeyView dek, const TekBinding& binding,
                                               bool first_use) {
    return wrap_with_aad(tek, dek, TRY(binding.aad(first_use ? first_use_tek_label : tek_label)));
}

Result<UnwrappedTek, CryptoError> unwrap_tek_any(ByteView sealed, const Nonce& nonce, KeyView dek,
                                                 const TekBinding& binding) {
    // A failure here is dropped, and the second attempt decides the error that the caller sees. As
    // the label is authenticated, the flag in the result can't be changed without the data key.
    if (auto tek = unwrap_tek_as(sealed, nonce, dek, binding, tek_label))
        return UnwrappedTek{std::move(*tek), false};
    return UnwrappedTek{TRY(unwrap_tek_as(sealed, nonce, dek, binding, first_use_tek_label)), true};
}

Result<DeviceWrap, CryptoError> wrap_dek_with_device_key(KeyView dek, KeyView device_key,
                                                         std::string_view account_id) {
    return wrap_with_aad(dek, device_key, device_wrap_aad(account_id));
}

Result<SecureBytes, CryptoError> unwrap_dek_with_device_key(const DeviceWrap& wrap, KeyView device_key,
                                                            std::string_view account_id) {
    return unwrap_with_aad(wrap.sealed, wrap.nonce, device_key, device_wrap_aad(account_id));
}

// The salt and cost are returned with the wrap, because the same password leads to the same key
// only with both.
Result<PasswordWrap, CryptoError> wrap_dek_with_local_password(KeyView dek, ByteView password,
                                                               std::string_view account_id,
                                                               const Argon2Params& cost) {
    const Salt salt = random::os_random<std::tuple_size_v<Salt>>();
    const auto key = TRY(argon2id_derive(password, salt, cost));
    return PasswordWrap{TRY(wrap_with_aad(dek, key.as_array(), password_wrap_aad(account_id))), salt, cost};
}

Result<SecureBytes, CryptoError> unwrap_dek_with_local_password(const PasswordWrap& wrap, ByteView password,
                                                                std::string_view account_id) {
    // Takes the cost from the wrap, so wraps made with an earlier cost still open. A wrong
    // password isn't noticed here: it derives another key, and the decryption below fails.
    const auto key = TRY(argon2id_derive(password, wrap.salt, wrap.cost));
    return unwrap_with_aad(wrap.sealed, wrap.nonce, key.as_array(), password_wrap_aad(account_id));
}

Result<std::string, CryptoError> DekWrapBinding::aad() const {
    // Both characters separate fields in the text below. An id like "u1|dek_version:9" would
    // otherwise look like a further field.
    if (user_id.empty() || user_id.find_first_of("|:") != std::string::npos)
        return Fail(CryptoError::EncryptionFailed("A vault key is bound to a plain account id"));
    if (dek_version <= 0)
        return Fail(CryptoError::EncryptionFailed("A vault key is bound to a positive version"));
    return fmt::format("dek_wrap_v2|user_id:{}|dek_version:{}", user_id, dek_version);
}

Result<EncryptionSetupResult, CryptoError> setup_encryption_with_export_key(KeyView dek, ByteView export_key,
                                                                            const DekWrapBinding& binding) {
    // The binding is tested before a key is derived, so a bad account id or version is reported
    // ahead of an empty export key.
    const auto aad = TRY(binding.aad());
    const auto kek = TRY(key_encryption_key(export_key));
    auto wrap = TRY(wrap_with_aad(dek, kek.as_array(), aad));
    return EncryptionSetupResult{.encryptedDek = std::move(wrap.sealed), .dekNonce = wrap.nonce};
}

// Mirrors setup_encryption_with_export_key: the export key, account id and version must be those
// used for wrapping.
Result<SecureBytes, CryptoError> derive_kek_and_unwrap_dek_from_export_key(ByteView export_key,
                                                                           ByteView sealed_dek,
                                                                           const Nonce& nonce,
                                                                           const DekWrapBinding& binding) {
    const auto aad = TRY(binding.aad());
    const auto kek = TRY(key_encryption_key(export_key));
    return chacha20poly1305_decrypt(sealed_dek, kek.as_array(), nonce, aad);
}

} // namespace velith::crypto
