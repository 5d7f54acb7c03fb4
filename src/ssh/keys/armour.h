#pragma once

#include "crypto/types.h"
#include "utils/result.h"

#include <string>
#include <string_view>

// Keys as text: Base64 between a line that begins them and one that ends them, each with a label.
namespace velith::ssh::keys {

inline constexpr std::string_view openssh_label = "OPENSSH PRIVATE KEY";

// The text must hold nothing else, in lines as programs write them.
Result<crypto::SecureBytes, std::string> read_armour(std::string_view text, std::string_view label);
SecureString write_armour(ByteView bytes, std::string_view label);

// Mends an OpenSSH key whose lines were joined, broken or indented on its way here. Any other text comes back
// as it is.
SecureString normalize_openssh_pem(std::string_view text);

// Without any white space.
SecureString squeeze(std::string_view text);

} // namespace velith::ssh::keys
