#pragma once

#include "utils/json_text.h"

#include <array>
#include <cstdint>
#include <string_view>

namespace velith::ssh::keys {

// The short names that people see.
enum class Kind : std::uint8_t { ecdsa, ed25519, rsa, sk_ecdsa, sk_ed25519, unknown };

// The fields that follow the algorithm's name in a key's blob and in its private part.
struct Algorithm {
    std::string_view name;
    Kind kind;
    std::uint8_t public_strings;
    std::uint8_t private_strings;
    std::uint8_t point_size = 0;  // of keys that are a point on a curve
    std::string_view curve = {};  // as SSH names it
    const char* group = nullptr;  // as OpenSSL names it
    bool is_security_key = false; // a byte and two more strings follow the private ones
};

inline constexpr Algorithm algorithms[] = {
    {"ssh-ed25519", Kind::ed25519, 1, 2, 32},
    {"ssh-rsa", Kind::rsa, 2, 6},
    {"ecdsa-sha2-nistp256", Kind::ecdsa, 2, 3, 65, "nistp256", "P-256"},
    {"ecdsa-sha2-nistp384", Kind::ecdsa, 2, 3, 97, "nistp384", "P-384"},
    {"ecdsa-sha2-nistp521", Kind::ecdsa, 2, 3, 133, "nistp521", "P-521"},
    {"ssh-dss", Kind::unknown, 4, 5},
    {"sk-ssh-ed25519@openssh.com", Kind::sk_ed25519, 2, 2, 32, {}, nullptr, true},
    {"sk-ecdsa-sha2-nistp256@openssh.com", Kind::sk_ecdsa, 3, 3, 65, "nistp256", nullptr, true},
};

constexpr const Algorithm* find_algorithm(std::string_view name) {
    for (const auto& algorithm : algorithms)
        if (algorithm.name == name)
            return &algorithm;
    return nullptr;
}

} // namespace velith::ssh::keys

template <>
inline constexpr auto velith::json::words<velith::ssh::keys::Kind> =
    std::to_array<velith::json::Word<velith::ssh::keys::Kind>>(
        {{velith::ssh::keys::Kind::ecdsa, "ecdsa"},
         {velith::ssh::keys::Kind::ed25519, "ed25519"},
         {velith::ssh::keys::Kind::rsa, "rsa"},
         {velith::ssh::keys::Kind::sk_ecdsa, "sk-ecdsa"},
         {velith::ssh::keys::Kind::sk_ed25519, "sk-ed25519"},
         {velith::ssh::keys::Kind::unknown, "unknown"}});
