#pragma once

#include "crypto/types.h"
#include "error/crypto_error.h"
#include "utils/result.h"

// How far the self audit has come, sealed for the account's other devices. Whoever could forge this token
// could make them skip revisions.
namespace velith::kt::progress {

// Base64 of the nonce and the sealed revision.
Result<std::string, CryptoError> seal(ByteView dek, std::string_view user_id, std::uint32_t revision);
std::optional<std::uint32_t> open(ByteView dek, std::string_view user_id, std::string_view token);

} // namespace velith::kt::progress
