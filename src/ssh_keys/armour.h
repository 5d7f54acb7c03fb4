#pragma once

#include "crypto/types.h"
#include "utils/result.h"

#include <optional>
#include <string>
#include <string_view>

// The textual encoding of keys (PEM, RFC 7468): Base64 between a BEGIN and an END line, each with a label.
namespace velith::ssh::keys {

inline constexpr std::string_view openssh_label = "OPENSSH PRIVATE KEY";

// The text must hold nothing but the key, in lines of at most 76 characters.
Result<crypto::SecureBytes, std::string> read_armour(std::string_view text, std::string_view label);
SecureString write_armour(ByteView bytes, std::string_view label);

// Mends an OpenSSH key whose lines were joined, broken or indented on its way here. Any other text comes back
// as it is.
SecureString normalize_openssh_pem(std::string_view text);

struct Armour {
    std::string_view label;
    std::string_view inside;
};

// The private key that the text begins with, behind white space and what programs write in front of it:
// openssl puts the parameters of a curve there. The key's END line may be missing.
std::optional<Armour> private_armour(std::string_view text);

// The text without any white space.
SecureString squeeze(std::string_view text);

} // namespace velith::ssh::keys
