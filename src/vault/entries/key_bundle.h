#pragma once

#include "vault/entries/entry.h"

namespace velith::vault {

struct KeyBundleExport {
    SecureString data; // the archive in Base64
    std::string filename;
};
BOOST_DESCRIBE_STRUCT(KeyBundleExport, (), (data, filename))

// A ZIP archive with the files of one key, as other programs want them.
Result<SecretArray<std::uint8_t>, std::string> bundle_key(const SshKey& key);

// A name for the files of a key with this label.
std::string key_export_file_name(std::string_view label);

} // namespace velith::vault
