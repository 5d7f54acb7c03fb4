/*
 * Makes and checks the Base64 MACs and sealed texts that cache rows carry. verify_mac recomputes
 * the MAC from the same label and input, and open_text decrypts with the nonce stored beside the
 * ciphertext. On the reading side bad Base64, a wrong MAC, a failed decryption and invalid UTF-8
 * all end in CacheError::Corruption.
 */
#include "cache/row_mac/row_mac.h"

#include "crypto/primitives.h"
#include "utils/base64.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::cache {

namespace {

// The input follows the label with nothing between them: label "row" and input "7" are MACed as
// "row7". Stored MACs verify only while this layout stays.
crypto::Digest mac_of(crypto::KeyView key, std::string_view label, ByteView input) {
    Bytes message(label.begin(), label.end());
    message.insert(message.end(), input.begin(), input.end());
    return crypto::hmac_sha256(key, message);
}

Result<Bytes, CacheError> decode(std::string_view text, std::string_view what) {
    auto bytes = base64::decode(text);
    if (!bytes)
        return Fail(
            CacheError::Corruption(fmt::format("Invalid {} encoding: {}", what, bytes.error().display())));
    return std::move(*bytes);
}

} // namespace

std::string compute_mac(crypto::KeyView key, std::string_view label, ByteView input) {
    return base64::encode(mac_of(key, label, input));
}

Result<void, CacheError> verify_mac(crypto::KeyView key, std::string_view label, ByteView input,
                                    std::string_view stored) {
    const auto found = base64::decode(stored);
    if (!found)
        return Fail(CacheError::Corruption(
            fmt::format("Invalid MAC encoding for {}: {}", label, found.error().display())));
    // Compares the raw bytes in a time that doesn't show how many of them match.
    if (!equal_in_constant_time(*found, mac_of(key, label, input)))
        return Fail(CacheError::Corruption(fmt::format("MAC verification failed for {}", label)));
    return {};
}

Result<SealedText, CacheError> seal_text(crypto::KeyView key, std::string_view additional_data,
                                         std::string_view text) {
    // A fresh nonce for each call, because ChaCha20-Poly1305 must not use one twice under the same
    // key.
    const auto nonce = crypto::random_nonce();
    const auto sealed = crypto::chacha20poly1305_encrypt(as_bytes(text), key, nonce, additional_data);
    if (!sealed)
        return Fail(CacheError::Encryption(sealed.error().user_message()));
    return SealedText{base64::encode(*sealed), base64::encode(nonce)};
}

Result<std::string, CacheError> open_text(crypto::KeyView key, std::string_view additional_data,
                                          const SealedText& sealed) {
    const auto ciphertext = TRY(decode(sealed.ciphertext, "ciphertext"));
    const auto nonce = crypto::as_fixed<crypto::Nonce>(TRY(decode(sealed.nonce, "nonce")));
    if (!nonce)
        return Fail(CacheError::Corruption("Invalid nonce length"));
    const auto opened = crypto::chacha20poly1305_decrypt(ciphertext, key, *nonce, additional_data);
    if (!opened)
        return Fail(CacheError::Corruption(opened.error().user_message()));
    const auto text = as_text(*opened);
    // Decryption shows that the bytes are those that were sealed, not that they are text:
    // seal_text doesn't check for UTF-8.
    if (const auto checked = text::check_utf8(text); !checked)
        return Fail(CacheError::Corruption("Invalid UTF-8 payload: " + checked.error()));
    return std::string(text);
}

} // namespace velith::cache
