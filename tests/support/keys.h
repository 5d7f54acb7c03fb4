#pragma once

#include "crypto/types.h"

#include <numeric>

// The keys that the known answers are made with.
namespace velith::test {

inline crypto::SecureBytes key_counting_from(std::uint8_t first) {
    crypto::SecureBytes bytes(32);
    std::iota(bytes.begin(), bytes.end(), first);
    return bytes;
}

// 00 to 1f.
inline const crypto::SecureBytes& counting_key() {
    static const auto key = key_counting_from(0);
    return key;
}

// 20 to 3f: with this one records of the vault are sealed.
inline const crypto::SecureBytes& vault_key() {
    static const auto key = key_counting_from(32);
    return key;
}

inline const crypto::SecureBytes& data_key() {
    static const crypto::SecureBytes key(Bytes(32, 0x42));
    return key;
}

} // namespace velith::test
