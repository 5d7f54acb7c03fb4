#pragma once

#include "crypto/types.h"

#include <numeric>

// The two keys that the known answers are made with.
namespace velith::test {

// 00 to 1f.
inline const crypto::SecureBytes& counting_key() {
    static const auto key = [] {
        crypto::SecureBytes bytes(32);
        std::iota(bytes.begin(), bytes.end(), 0);
        return bytes;
    }();
    return key;
}

inline const crypto::SecureBytes& data_key() {
    static const crypto::SecureBytes key(Bytes(32, 0x42));
    return key;
}

} // namespace velith::test
