/*
 * Decides whether an offline permit holds for a given account, device, expiry and DEK version. The
 * cheap comparisons come first, then the expiry, then the keys and the signature. The signature is
 * checked over bytes rebuilt from the permit's own fields, so a changed field among them makes it
 * fail. The first failed check ends the work and names its reason.
 */
#include "cache/secure_state/offline_permit.h"

#include "crypto/ed25519.h"
#include "crypto/length_prefixed.h"
#include "utils/base64.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::cache {

namespace {

// Bad Base64 and a wrong length are separate errors. An Ed25519 public key has 32 bytes, so a text
// that decodes to 31 is refused.
Result<crypto::PublicKey, CacheError> decode_permit_key(const std::string& text) {
    const auto bytes = base64::decode(text);
    if (!bytes)
        return Fail(CacheError::Corruption("Invalid offline permit public key: " + bytes.error().display()));
    const auto key = crypto::as_fixed<crypto::PublicKey>(*bytes);
    if (!key)
        return Fail(CacheError::Corruption("Invalid offline permit key length"));
    return *key;
}

Result<crypto::Signature, CacheError> decode_signature(const std::string& text) {
    const auto bytes = base64::decode(text);
    if (!bytes)
        return Fail(CacheError::Corruption("Invalid offline permit signature: " + bytes.error().display()));
    const auto signature = crypto::as_fixed<crypto::Signature>(*bytes);
    if (!signature)
        return Fail(CacheError::Corruption(
            fmt::format("Invalid offline permit signature length: {} bytes", bytes->size())));
    return *signature;
}

} // namespace

// The signer must have used the same bytes, so the order, the integer widths and the byte order
// here are a fixed format. The length prefixes keep neighbouring texts apart: "ab" with "c" gives
// other bytes than "a" with "bc". The algorithm and the public key aren't part of the message;
// they are checked separately.
Bytes build_offline_permit_message(const OfflinePermitRecord& permit) {
    Bytes message;
    append_little_endian(message, permit.version);
    crypto::append_length_prefixed(message, {permit.userId, permit.deviceId});
    append_little_endian(message, permit.expiresAt);
    append_little_endian(message, permit.dekVersion);
    crypto::append_length_prefixed(message, {permit.sessionId});
    append_little_endian(message, permit.issuedAt);
    return message;
}

Result<void, CacheError> verify_offline_permit(const OfflinePermitRecord& permit, const PermitUse& use,
                                               const std::optional<std::string>& pinned_key,
                                               const Clock& clock) {
    const auto refuse = [](std::string reason) { return Fail(CacheError::Corruption(std::move(reason))); };
    if (permit.version != 1)
        return refuse(fmt::format("Unsupported offline permit version: {}", permit.version));
    if (permit.algorithm != "ed25519")
        return refuse("Unsupported offline permit algorithm: " + permit.algorithm);
    if (permit.userId != use.user_id)
        return refuse("Offline permit user mismatch");
    if (permit.deviceId != use.device_id)
        return refuse("Offline permit device mismatch");
    if (permit.expiresAt != use.expires_at)
        return refuse("Offline permit expiry mismatch");
    if (permit.dekVersion != use.dek_version)
        return refuse("Offline permit DEK version mismatch");
    // The use names no session to compare with, so this asks just for a text that isn't blank.
    if (text::trim(permit.sessionId).empty())
        return refuse("Offline permit session ID missing");
    // The expiry itself is already too late: with 1000, a clock at 999 passes and one at 1000
    // doesn't. As this comes before the signature check, an expired permit is reported as expired
    // even if its signature is bad.
    if (clock.utc_ms() >= permit.expiresAt)
        return Fail(CacheError::InvalidState("Offline permit expired"));

    const auto key = TRY(decode_permit_key(permit.signingPublicKey));
    // The keys are compared as decoded bytes. A pinned key that can't be decoded also ends in
    // Corruption.
    if (pinned_key && TRY(decode_permit_key(*pinned_key)) != key)
        return refuse("Offline permit not issued by this account's server");
    if (!crypto::is_valid_public_key(key))
        return refuse("Invalid offline permit verifying key: not a valid curve point");
    if (!crypto::verify_signature(key, build_offline_permit_message(permit),
                                  TRY(decode_signature(permit.signature))))
        return refuse("Offline permit verification failed");
    log::info("[SecureState] Offline permit verified successfully for user_id={}, device_id={}, "
              "dek_version={}, expires_at={}",
              use.user_id, use.device_id, use.dek_version, use.expires_at);
    return {};
}

} // namespace velith::cache
