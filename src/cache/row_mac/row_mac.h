#pragma once

#include "crypto/types.h"
#include "error/cache_error.h"
#include "utils/result.h"

#include <string>
#include <string_view>

// A row about this device's accounts is trusted only if this device wrote it: it carries a MAC (HMAC-SHA256,
// RFC 2104) under a device key, and some of its texts are sealed.
namespace velith::cache {

// The MAC in Base64. The label keeps the MAC of one kind of row from being valid for another.
std::string compute_mac(crypto::KeyView key, std::string_view label, ByteView input);
Result<void, CacheError> verify_mac(crypto::KeyView key, std::string_view label, ByteView input,
                                    std::string_view stored);

// Both in Base64.
struct SealedText {
    std::string ciphertext;
    std::string nonce;
};

// A sealed text opens only with the additional data that it was sealed with.
Result<SealedText, CacheError> seal_text(crypto::KeyView key, std::string_view additional_data,
                                         std::string_view text);
Result<std::string, CacheError> open_text(crypto::KeyView key, std::string_view additional_data,
                                          const SealedText& sealed);

} // namespace velith::cache
