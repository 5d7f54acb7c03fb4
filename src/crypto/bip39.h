#pragma once

#include "crypto/types.h"
#include "utils/result.h"

#include <string>

// Keys as words that people can write down: BIP-39 with the English list.
namespace velith::crypto {

// Three words for every four bytes; the last one holds a checksum.
SecureString to_mnemonic(ByteView entropy);
// Takes 12, 15, 18, 21 or 24 words.
Result<SecureBytes, std::string> from_mnemonic(std::string_view text);

} // namespace velith::crypto
