#pragma once

#include "utils/result.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// A key file sets the cost of its own key derivation. These limits are checked before any of that work.
namespace velith::ssh::keys {

inline constexpr std::string_view too_much_work =
    "The key asks for more key-derivation work than is supported";

Result<void, std::string> check_bcrypt_rounds(std::uint32_t rounds);
// For the text of a PuTTY key.
Result<void, std::string> check_ppk_argon2_cost(std::string_view text);

bool is_ppk(std::string_view text);

// What opening the key costs, in rounds of bcrypt. Nothing is derived.
std::uint64_t kdf_cost(std::string_view text, bool has_passphrase);

} // namespace velith::ssh::keys
