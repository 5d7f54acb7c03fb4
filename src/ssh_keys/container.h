#pragma once

#include "ssh_keys/opening.h"

#include <optional>

namespace velith::ssh::keys {

// A private key in the format openssh-key-v1 (OpenSSH's PROTOCOL.key), as it is stored: nothing is decrypted
// or derived yet.
struct Container {
    std::string cipher;
    std::string derivation; // "bcrypt", or "none" for a key without a passphrase
    Bytes salt;
    std::uint32_t rounds = 0;
    PublicKey public_key;
    crypto::SecureBytes private_part;
    Bytes tag;

    bool is_encrypted() const { return derivation != "none"; }
};

Result<Container, std::string> decode_container(std::string_view text);

struct ContainerText {
    Container container;
    SecureString text; // the key file's text with mended lines; its last line end may be missing
};

// Also reads a key whose lines were joined, broken or indented on its way here.
Result<ContainerText, std::string> read_container(std::string_view text);
// The text with plain line ends and no white space around it.
SecureString clean(std::string_view text);

// Takes as long as the rounds that the key file asks for. A key that isn't encrypted needs no passphrase and
// ignores one.
Result<ParsedKey, OpeningFailure> open_container(const Container& container,
                                                 std::optional<std::string_view> passphrase);

// Encrypted when there is a passphrase that isn't empty: programs refuse keys under an empty one.
SecureString write_container(const ParsedKey& key, std::optional<std::string_view> passphrase);

} // namespace velith::ssh::keys
