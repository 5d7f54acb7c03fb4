#pragma once

#include "ssh_keys/key.h"

#include <optional>

namespace velith::ssh::keys {

// An OpenSSH or PuTTY key, as the vault keeps it. Deriving the key of an encrypted one may take seconds.
// Without a passphrase an encrypted OpenSSH key comes back still encrypted.
Result<ParsedKey, std::string> parse_private_key(std::string_view text,
                                                 std::optional<std::string_view> passphrase);

} // namespace velith::ssh::keys
