/*
 * Carries a team's key between two members and wraps it for a member's own storage. Creating and
 * decrypting an invite derive the same key from opposite halves of the two X25519 pairs, and both
 * authenticate the text of the InviteBinding. The binding must therefore be equal on both sides,
 * or the blob doesn't open. Errors pass through a chosen constructor, so shared helpers report a
 * failed encryption or decryption as fits the caller.
 */
#include "crypto/teams.h"

#include "crypto/primitives.h"
#include "utils/base64.h"
#include "utils/log.h"
#include "utils/map_error.h"

namespace velith::crypto {

namespace {

using MakeError = CryptoError (*)(std::string detail);

// `name` says which input was bad: for "nonce" the message becomes "Invalid nonce: " and the
// decoder's detail. `error` only picks the kind of CryptoError.
Result<Bytes, CryptoError> decode(std::string_view text, std::string_view name, MakeError error) {
    return map_error(base64::decode(text), [&](const CryptoError& fault) {
        return error(fmt::format("Invalid {}: {}", name, fault.detail()));
    });
}

// Gives both members the same key, as each combines its own private key with the other's public
// one. The label must be the same on both sides and differs from that of entry shares.
Result<SecureBytes, CryptoError> derive_invite_key(const OwnAgreementKey& own, std::string_view peer_key,
                                                   std::string_view peer_name, MakeError error) {
    const auto private_key = TRY(own.open());
    // Valid Base64 can still hold the wrong number of bytes; `as_fixed` gives nothing unless there
    // are exactly 32.
    const auto peer = as_fixed<PublicKey>(TRY(decode(peer_key, peer_name, error)));
    if (!peer)
        return Fail(error("Invalid public key length"));
    return derive_peer_key(private_key, *peer, "velith-team-invite-v1");
}

} // namespace

Result<std::string, CryptoError> InviteBinding::aad() const {
    if (!is_plain_id(tek.team_id) || !is_plain_id(inviter_id) || !is_plain_id(invitee_id))
        return Fail(CryptoError::EncryptionFailed("An invite names its team and members by plain ids"));
    // The team key's own text comes first, under the purpose "team_invite_v4", then
    // "|inviter_id:a|invitee_id:b". The roles are named, so an invite from a to b doesn't open as
    // one from b to a.
    return fmt::format("{}|inviter_id:{}|invitee_id:{}", TRY(tek.aad("team_invite_v4")), inviter_id,
                       invitee_id);
}

Result<InviteBlob, CryptoError> create_invite_blob(KeyView tek, const OwnAgreementKey& inviter,
                                                   std::string_view invitee_public_key,
                                                   const InviteBinding& binding) {
    // Built first, so an invalid binding is refused before the private key is opened.
    const auto aad = TRY(binding.aad());
    log::info("[Teams] Creating invite blob");
    const auto key = TRY(
        derive_invite_key(inviter, invitee_public_key, "invitee public key", CryptoError::EncryptionFailed));
    const auto blob = TRY(wrap_with_aad(tek, key.as_array(), aad));
    log::debug("[Teams] Invite blob created successfully");
    return InviteBlob{base64::encode(blob.sealed), base64::encode(blob.nonce)};
}

Result<SecureBytes, CryptoError> decrypt_invite_blob(const InviteBlob& blob, const OwnAgreementKey& invitee,
                                                     std::string_view inviter_public_key,
                                                     const InviteBinding& binding) {
    constexpr MakeError error = CryptoError::DecryptionFailed;
    const auto aad = TRY(binding.aad());
    log::info("[Teams] Decrypting invite blob");
    const auto key = TRY(derive_invite_key(invitee, inviter_public_key, "inviter public key", error));
    const auto sealed = TRY(decode(blob.inviteBlob, "invite blob", error));
    const auto nonce = as_fixed<Nonce>(TRY(decode(blob.inviteBlobNonce, "nonce", error)));
    if (!nonce)
        return Fail(error("Invalid nonce length"));
    auto tek = TRY(chacha20poly1305_decrypt(sealed, key.as_array(), *nonce, aad));
    // A blob can open correctly and still hold something of another length. It is refused here
    // because `as_array` would throw later on anything but 32 bytes.
    if (tek.size() != KeyView::extent)
        return Fail(error("Invalid TEK length"));
    log::debug("[Teams] Invite blob decrypted successfully");
    return tek;
}

Result<WrappedTek, CryptoError> encrypt_tek_with_dek_as(KeyView dek, KeyView tek, const TekBinding& binding,
                                                        bool first_use) {
    log::debug("[Teams] Encrypting TEK with DEK");
    // `wrap_tek_as` takes the key to wrap first, the reverse of this function's order. Both are
    // KeyViews, so the compiler wouldn't notice a swap.
    const auto wrap = TRY(wrap_tek_as(tek, dek, binding, first_use));
    return WrappedTek{base64::encode(wrap.sealed), base64::encode(wrap.nonce)};
}

} // namespace velith::crypto
