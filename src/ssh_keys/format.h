#pragma once

#include "utils/json_text.h"

#include <array>
#include <optional>
#include <string_view>

namespace velith::ssh::keys {

enum class Format : std::uint8_t { open_ssh, pem_rsa, pem_dsa, pem_ec, pem_pkcs8, ppk_v2, ppk_v3 };

// The format of a private key's text. Nothing when the text isn't a key that velith can read.
std::optional<Format> detect_format(std::string_view text);

} // namespace velith::ssh::keys

// The vault stores these words with the keys, so they can't change.
template <>
inline constexpr auto velith::json::words<velith::ssh::keys::Format> =
    std::to_array<velith::json::Word<velith::ssh::keys::Format>>(
        {{velith::ssh::keys::Format::open_ssh, "open_ssh"},
         {velith::ssh::keys::Format::pem_rsa, "pem_rsa"},
         {velith::ssh::keys::Format::pem_dsa, "pem_dsa"},
         {velith::ssh::keys::Format::pem_ec, "pem_ec"},
         {velith::ssh::keys::Format::pem_pkcs8, "pem_pkcs8"},
         {velith::ssh::keys::Format::ppk_v2, "ppk_v2"},
         {velith::ssh::keys::Format::ppk_v3, "ppk_v3"}});
