#pragma once

#include "utils/result.h"

#include <string>
#include <string_view>

namespace velith::ssh {

struct PresentedKey {
    std::string type;        // "ssh-ed25519"
    std::string fingerprint; // "SHA256:…"
};

// Reads the key that a server presents, given as "ssh-ed25519 AAAA…".
Result<PresentedKey, std::string> inspect_presented_key(std::string_view key_line);

} // namespace velith::ssh
