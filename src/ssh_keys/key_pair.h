#pragma once

#include "error/ssh_error.h"
#include "ssh_keys/key.h"

#include <boost/describe/class.hpp>
#include <optional>

namespace velith::ssh::keys {

struct SshKeyPair {
    std::string publicKey;
    SecureString privateKey;
    std::string fingerprint;
    std::string keyType; // as it was asked for
    std::string comment;
};
BOOST_DESCRIBE_STRUCT(SshKeyPair, (), (publicKey, privateKey, fingerprint, keyType, comment))

// The type is "ed25519" or "rsa", in upper or lower case. An RSA key takes seconds.
Result<SshKeyPair, SshError> generate_keypair(std::string_view key_type,
                                              std::optional<std::string_view> comment,
                                              std::optional<std::string_view> passphrase);

// What people learn of a key that they paste.
struct SshKeyInfo {
    bool valid = false;
    Kind keyType = Kind::unknown;
    std::string fingerprint;
    std::string comment;
    std::string publicKey;
    std::optional<std::uint32_t> keySize;
};
BOOST_DESCRIBE_STRUCT(SshKeyInfo, (), (valid, keyType, fingerprint, comment, publicKey, keySize))

Result<SshKeyInfo, SshError> validate_public_key(std::string_view line);
// Of an OpenSSH key. It needs no passphrase: the public half isn't encrypted.
Result<SshKeyInfo, SshError> validate_private_key(std::string_view text);

} // namespace velith::ssh::keys
