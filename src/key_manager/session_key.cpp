/*
 * Splits the means to unlock the vault in two and joins them again. store_session_with seals the
 * session's data key under a fresh random SEK, puts the SEK in the keyring and returns the sealed
 * key with its nonce for the caller to keep. unwrap_sek_session takes these back, loads the SEK
 * and opens the data key. It doesn't touch the key manager: starting a session with the result is
 * up to the caller.
 */
#include "key_manager/session_key.h"

#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "keychain/account_secrets.h"
#include "utils/base64.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::key_manager {

namespace {

// The log gets the detailed text of the error, the caller the one meant for the user.
std::unexpected<std::string> refuse(std::string_view what, const CryptoError& error) {
    log::error("[SEK Manager] sek_load_session: {}: {}", what, error.display());
    return Fail(error.user_message());
}

} // namespace

Result<SekSessionResult, Refusal> store_session_with(const KeyManager& keys, const std::string& user_id,
                                                     const keychain::SlotScope& scope) {
    // Checked apart from require_user, so that a signed-out user gets this text and not an account
    // mismatch. Past both checks, session() can be dereferenced.
    if (!keys.session()) {
        log::error("[SEK Manager] sek_store_session: User not logged in");
        return Fail("Cannot store SEK session: User not logged in");
    }
    TRY(keys.require_user(user_id));
    log::debug("[SEK Manager] sek_store_session: DEK version: {}", keys.session()->dek_version);
    log::debug("[SEK Manager] sek_store_session: DEK retrieved from KeyManagerState (internal)");
    log::debug("[SEK Manager] sek_store_session: Generating SEK (32 bytes random)");
    const auto sek = crypto::random_key();
    log::debug("[SEK Manager] sek_store_session: Wrapping DEK with SEK using ChaCha20-Poly1305");
    // Sealing comes before the keyring is written: if it fails, the older SEK is still there and
    // still opens what was sealed under it.
    const auto wrap = crypto::wrap_cek(keys.session()->dek.as_array(), sek.as_array());
    if (!wrap) {
        log::error("[SEK Manager] sek_store_session: Failed to wrap DEK with SEK: {}",
                   wrap.error().display());
        return Fail(wrap.error().user_message());
    }
    log::debug("[SEK Manager] sek_store_session: Storing SEK in OS Keychain (unified vault)");
    // From here on the older sealed copy is of no use, so the caller has to replace it with the
    // result. The call also fails when the scope doesn't give exactly one slot for the account.
    if (const auto stored = keychain::store_sek(user_id, scope, sek); !stored) {
        const auto failure = "Failed to store SEK in keychain: " + stored.error();
        log::error("[SEK Manager] sek_store_session: {}", failure);
        return Fail(failure);
    }
    log::info("[SEK Manager] sek_store_session: Successfully stored SEK session for user: {}", user_id);
    return SekSessionResult{base64::encode(wrap->sealed), base64::encode(wrap->nonce),
                            keys.session()->dek_version};
}

Result<crypto::SecureBytes, Refusal> unwrap_sek_session(const std::string& user_id,
                                                        const keychain::SlotScope& scope,
                                                        const std::string& encrypted_dek_local,
                                                        const std::string& sek_nonce,
                                                        std::int32_t dek_version) {
    log::info("[SEK Manager] sek_load_session: Starting auto-login for user: {}", user_id);
    log::debug("[SEK Manager] sek_load_session: DEK version: {}", dek_version);
    log::debug("[SEK Manager] sek_load_session: Loading SEK from OS Keychain (unified vault)");
    // There are two layers to tell apart: an error means that the keyring couldn't be read or its
    // text decoded, while an empty value means that no single slot with a SEK was found.
    const auto sek = keychain::load_sek(user_id, scope);
    if (!sek) {
        const auto failure = "Failed to load SEK from keychain: " + sek.error();
        log::error("[SEK Manager] sek_load_session: {}", failure);
        return Fail(failure);
    }
    if (!*sek) {
        log::error("[SEK Manager] sek_load_session: SEK not found in keychain");
        return Fail("SEK not found in keychain");
    }
    // The key is used below as an array of fixed size, so the length must be settled first; a
    // stored key of 31 bytes ends here.
    if ((*sek)->size() != crypto::KeyView::extent) {
        log::error("[SEK Manager] sek_load_session: Invalid SEK length: {} bytes (expected 32)",
                   (*sek)->size());
        return Fail(CryptoError::InvalidKeyLength(crypto::KeyView::extent, (*sek)->size()));
    }
    log::debug("[SEK Manager] sek_load_session: SEK loaded successfully");

    log::debug("[SEK Manager] sek_load_session: Decoding encrypted DEK from Base64");
    const auto sealed = base64::decode(encrypted_dek_local);
    if (!sealed)
        return refuse("Failed to decode encrypted DEK", sealed.error());
    const auto nonce_bytes = base64::decode(sek_nonce);
    if (!nonce_bytes)
        return refuse("Failed to decode SEK nonce", nonce_bytes.error());
    // Base64 can decode well and still give the wrong size: 16 characters without padding make the
    // 12 bytes needed, 20 make 15 and are refused.
    const auto nonce = crypto::as_fixed<crypto::Nonce>(*nonce_bytes);
    if (!nonce) {
        log::error("[SEK Manager] sek_load_session: Invalid nonce length: {} bytes (expected 12)",
                   nonce_bytes->size());
        return Fail(CryptoError::InvalidNonce("Invalid nonce length - must be 12 bytes"));
    }
    log::debug("[SEK Manager] sek_load_session: Unwrapping DEK with SEK using ChaCha20-Poly1305");
    auto dek = crypto::unwrap_cek(*sealed, *nonce, (*sek)->as_array());
    // The cipher authenticates what it opens, so an altered text, or one sealed under an earlier
    // SEK, fails here and gives no wrong key.
    if (!dek)
        return refuse("Failed to unwrap DEK with SEK", dek.error());
    log::debug("[SEK Manager] sek_load_session: DEK unwrapped successfully");
    return std::move(*dek);
}

} // namespace velith::key_manager
