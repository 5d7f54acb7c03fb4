#pragma once

#include "crypto/types.h"

#include <optional>
#include <string_view>

namespace velith::ssh::keys {

// The ciphers that lock key files, by the names that SSH gives them.
struct Cipher {
    std::string_view name;
    const char* openssl_name;
    std::size_t key_size;
    std::size_t iv_size;
    std::size_t block_size;
    std::size_t tag_size = 0; // of authenticated ciphers, which detect a wrong key
};

const Cipher* find_cipher(std::string_view name);

// `key_and_iv` as one run of bytes, `sealed` a whole number of blocks. Nothing when the tag doesn't fit.
std::optional<crypto::SecureBytes> decrypt(const Cipher& cipher, ByteView key_and_iv, ByteView sealed,
                                           ByteView tag = {});
// For ciphers without a tag.
Bytes encrypt(const Cipher& cipher, ByteView key_and_iv, ByteView plain);

} // namespace velith::ssh::keys
