/*
 * Seals a recipient's secret for this device and opens it again. Both ways derive key and label
 * through auth_wrap_key(), so they match only for the same data key, user and public key.
 */
#include "vault/backup/auth_secret.h"

#include "crypto/primitives.h"
#include "vault/backup/fixed_texts.h"

#include <fmt/format.h>

namespace velith::vault::backup_auto {

AuthWrapKey auth_wrap_key(ByteView dek, std::string_view user_id, std::string_view public_key) {
    auto label = fmt::format(backup_texts::stored_secret, user_id, public_key);
    // Braced initializers run from left to right, so the label is used for the key before it is
    // moved.
    return {crypto::hkdf_sha256(dek, label), std::move(label)};
}

Result<WrappedKey, Refusal> wrap_auth_secret(const key_manager::KeySession& session,
                                             const backup_file::Recipient& recipient,
                                             crypto::KeyView secret) {
    const auto [key, label] = auth_wrap_key(session.dek, session.user_id, recipient.publicKey);
    return backup_file::seal_key(secret, key.as_array(), label);
}

Result<crypto::SecureBytes, Refusal> open_auth_secret(const key_manager::KeySession& session,
                                                      const AutoConfig& settings) {
    const auto [key, label] = auth_wrap_key(session.dek, session.user_id, settings.recipient.publicKey);
    auto secret = backup_file::open_key(settings.authKey, key.as_array(), label);
    // A secret of the wrong length is refused like one that doesn't open, so callers get exactly
    // the size of a KeyView.
    if (!secret || secret->size() != crypto::KeyView::extent)
        return Fail("The automatic backup was turned on under another vault key: turn it off and on again");
    return secret;
}

} // namespace velith::vault::backup_auto
