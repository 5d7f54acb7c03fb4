#pragma once

#include "utils/text.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace velith::ssh::known_hosts {

// The canonical text of a server's address and port, which host records, fingerprint records and trusted keys
// all use.
inline std::string endpoint(std::string_view hostname, std::uint16_t port) {
    return text::ascii_lower(text::trim(hostname)) + ":" + std::to_string(port);
}

} // namespace velith::ssh::known_hosts
