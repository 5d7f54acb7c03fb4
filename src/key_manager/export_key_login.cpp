#include "key_manager/export_key_login.h"

#include "crypto/key_hierarchy.h"
#include "utils/base64.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::key_manager {

namespace {

std::unexpected<CryptoError> refuse(std::string_view what, const CryptoError& error) {
    log::error("[KeyManager] login_with_export_key: {}: {}", what, error.display());
    return Fail(error);
}

} // namespace

Result<crypto::SecureBytes, Refusal> decode_export_key(const SecureString& text, std::string_view operation) {
    auto key = base64::decode_url<crypto::SecureBytes>(text.view());
    if (!key) {
        log::error("[KeyManager] {}: Failed to decode export_key: {}", operation, key.error().display());
        return Fail(key.error());
    }
    constexpr std::size_t least = 32;
    if (key->size() < least) {
        const auto refusal =
            fmt::format("exportKey too short (got {} bytes, expected >= {})", key->size(), least);
        log::error("[KeyManager] {}: {}", operation, refusal);
        return Fail(refusal);
    }
    return std::move(*key);
}

Result<KeyManagerState::Lock, Refusal> login_with_export_key(KeyManagerState& keys,
                                                             const std::string& user_id,
                                                             const UserEncryptionData& data,
                                                             ByteView export_key) {
    const auto sealed = base64::decode(data.encryptedDek);
    if (!sealed)
        return refuse("Failed to decode encrypted_dek", sealed.error());
    const auto nonce_bytes = base64::decode(data.dekNonce);
    if (!nonce_bytes)
        return refuse("Failed to decode dek_nonce", nonce_bytes.error());
    const auto nonce = crypto::as_fixed<crypto::Nonce>(*nonce_bytes);
    if (!nonce)
        return Fail(CryptoError::InvalidNonce("DEK nonce must be 12 bytes"));
    log::debug("[KeyManager] login_with_export_key: Deriving KEK with HKDF-SHA256(exportKey)");
    auto dek = crypto::derive_kek_and_unwrap_dek_from_export_key(export_key, *sealed, *nonce,
                                                                 {user_id, data.dekVersion});
    if (!dek)
        return refuse("Failed to derive KEK/unwrap DEK", dek.error());
    if (dek->size() != crypto::KeyView::extent)
        return Fail(CryptoError::InvalidKeyLength(crypto::KeyView::extent, dek->size()));

    auto manager = keys.lock();
    manager->set_session(std::move(*dek), user_id, data.dekVersion);
    if (data.encryptedSigningKey && data.signingKeyNonce) {
        log::debug("[KeyManager] login_with_export_key: Storing signing key in session");
        const auto set =
            manager->set_verified_signing_key({*data.encryptedSigningKey, *data.signingKeyNonce}, {});
        if (!set)
            log::warn("[KeyManager] login_with_export_key: signing key not loaded: {}", set.error());
    }
    log::info("[KeyManager] login_with_export_key: Login successful for user: {}", user_id);
    return manager;
}

} // namespace velith::key_manager
