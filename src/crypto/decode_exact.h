#pragma once

#include "crypto/types.h"
#include "utils/base64.h"
#include "utils/hex.h"

// Texts that stand for a fixed number of bytes. Any other text gives nothing.
namespace velith::crypto {

// Canonical Base64 of a key, a nonce, a digest or a signature.
template <class Array>
std::optional<Array> decode_exact(std::string_view text) {
    const auto bytes = base64::decode(text);
    return bytes ? as_fixed<Array>(*bytes) : std::nullopt;
}

// 64 hexadecimal digits in any case.
inline std::optional<Digest> hex32(std::string_view text) {
    const auto bytes = hex::decode(text);
    return bytes ? as_fixed<Digest>(*bytes) : std::nullopt;
}

} // namespace velith::crypto
