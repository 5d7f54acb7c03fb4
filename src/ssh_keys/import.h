#pragma once

#include "ssh_keys/format.h"
#include "ssh_keys/key.h"

#include <boost/describe/class.hpp>
#include <optional>

namespace velith::ssh::keys {

// A key as the vault keeps it, whatever kind of file it came from.
struct ImportedKey {
    SecureString private_key; // as an OpenSSH container, which every program reads
    std::optional<SecureString> original_private_key;
    std::optional<Format> original_format;
    std::string public_key;
    std::string fingerprint;
    Kind key_type = Kind::unknown;
    std::optional<std::string> comment;
};
BOOST_DESCRIBE_STRUCT(ImportedKey, (),
                      (private_key, original_private_key, original_format, public_key, fingerprint, key_type,
                       comment))

// Opens the key, and so may take seconds. What was encrypted stays so, under the same passphrase.
Result<ImportedKey, std::string> import_key(std::string_view text,
                                            std::optional<std::string_view> passphrase);
// The same, and writes to the log how it went: for keys that the user imports.
Result<ImportedKey, std::string> import_key_blocking(std::string_view text,
                                                     std::optional<std::string_view> passphrase);

} // namespace velith::ssh::keys
