#pragma once

#include "crypto/types.h"
#include "error/crypto_error.h"
#include "utils/result.h"

#include <string_view>

namespace velith::crypto {

// The 32 bytes of one of the account's private keys. `sealed_key` and `nonce` are Base64.
Result<SecureBytes, CryptoError> open_private_key(std::string_view sealed_key, std::string_view nonce,
                                                  KeyView dek, std::string_view aad,
                                                  const char* wrong_length);

} // namespace velith::crypto
