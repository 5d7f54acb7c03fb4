#pragma once

#include "utils/bytes.h"
#include "utils/secret.h"

#include <algorithm>
#include <array>
#include <boost/describe/class.hpp>
#include <optional>

namespace velith::crypto {

using KeyView = std::span<const std::uint8_t, 32>;
using Nonce = std::array<std::uint8_t, 12>;
using Salt = std::array<std::uint8_t, 16>;
using Digest = std::array<std::uint8_t, 32>;

// The bytes as a Nonce, Salt or the like; nothing when they are more or fewer.
template <class Array>
std::optional<Array> as_fixed(ByteView bytes) {
    Array fixed;
    if (bytes.size() != fixed.size())
        return std::nullopt;
    std::ranges::copy(bytes, fixed.begin());
    return fixed;
}

// Key material and opened secrets. The memory is wiped when it is freed, also when a growing buffer moves.
class SecureBytes : public SecretArray<std::uint8_t> {
  public:
    using SecretArray::SecretArray;

    explicit SecureBytes(ByteView bytes) : SecretArray(bytes.data(), bytes.size()) {}

    // The bytes as a 32-byte key. Check the length first: any other is a fault of the program and throws.
    KeyView as_array() const;

    friend bool operator==(const SecureBytes& a, const SecureBytes& b) {
        return equal_in_constant_time(a, b);
    }
};

// The cost of one derivation of a key from a password.
struct Argon2Params {
    std::uint32_t memoryKb = 0;
    std::uint32_t iterations = 0;
    std::uint32_t parallelism = 0;

    bool operator==(const Argon2Params&) const = default;
};
BOOST_DESCRIBE_STRUCT(Argon2Params, (), (memoryKb, iterations, parallelism))

} // namespace velith::crypto
