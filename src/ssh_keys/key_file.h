#pragma once

#include "ssh_keys/format.h"
#include "ssh_keys/key.h"

namespace velith::ssh::keys {

inline constexpr std::string_view not_a_private_key = "Not a private key in the OpenSSH, PEM or PuTTY format";

// What a private key's file tells without its passphrase.
struct KeyFileHeader {
    Format format;
    bool is_encrypted = false;
    std::optional<PublicKey> public_key; // an encrypted PEM file hides it
};

// Derives no key from a passphrase, and so takes hardly any time. Fails with a text for people.
Result<KeyFileHeader, std::string> read_key_file_header(std::string_view text);

} // namespace velith::ssh::keys
