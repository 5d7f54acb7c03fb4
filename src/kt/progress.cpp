/*
 * Turns a revision number into an encrypted Base64 token and back. Both directions derive the same
 * key from `dek` and build the same associated data from the account id, so a token opens only
 * with the key and the id it was sealed with.
 */
#include "kt/progress.h"

#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "utils/base64.h"

#include <fmt/core.h>

namespace velith::kt::progress {

namespace {

// Feeds both the key derivation and the associated data, so changing it makes existing tokens fail
// to open.
constexpr std::string_view label = "velith-kt-progress-v1";
constexpr std::size_t nonce_size = crypto::Nonce().size();

std::string aad_for(std::string_view user_id) {
    return fmt::format("{}:{}", label, user_id);
}

} // namespace

Result<std::string, CryptoError> seal(ByteView dek, std::string_view user_id, std::uint32_t revision) {
    Bytes number;
    append_big_endian(number, revision);
    auto [token, nonce] =
        TRY(crypto::wrap_with_aad(number, crypto::hkdf_sha256(dek, label).as_array(), aad_for(user_id)));
    // The nonce goes in front, where open() cuts it off again.
    token.insert(token.begin(), nonce.begin(), nonce.end());
    return base64::encode(token);
}

std::optional<std::uint32_t> open(ByteView dek, std::string_view user_id, std::string_view token) {
    const auto decoded = base64::decode(token);
    // A token must hold more than the nonce; shorter input would put the spans below out of range.
    if (!decoded || decoded->size() <= nonce_size)
        return std::nullopt;
    const ByteView bytes = *decoded;
    const auto number = crypto::chacha20poly1305_decrypt(
        bytes.subspan(nonce_size), crypto::hkdf_sha256(dek, label).as_array(),
        *crypto::as_fixed<crypto::Nonce>(bytes.first(nonce_size)), aad_for(user_id));
    if (!number || number->size() != sizeof(std::uint32_t))
        return std::nullopt;
    std::uint32_t revision = 0;
    // Highest byte first, as seal() wrote it: 00 00 01 02 gives 1 * 256 + 2 = 258. The size check
    // above keeps the shifts from pushing bytes out.
    for (const auto byte : *number)
        revision = revision << 8 | byte;
    return revision;
}

} // namespace velith::kt::progress
