#include "vault/entries/key_bundle.h"

#include "utils/text.h"
#include "utils/zip.h"

namespace velith::vault {

namespace {

std::string_view extension_of(std::string_view format) {
    constexpr std::pair<std::string_view, std::string_view> extensions[] = {
        {"open_ssh", ".key"}, {"pem_rsa", ".pem"}, {"pem_dsa", ".pem"},
        {"pem_ec", ".pem"},   {"ppk_v2", ".ppk"},  {"ppk_v3", ".ppk"},
    };
    for (const auto& [name, extension] : extensions)
        if (name == format)
            return extension;
    return ".original";
}

} // namespace

SecretArray<std::uint8_t> bundle_key(const SshKey& key) {
    constexpr std::uint16_t for_everybody = 0644;
    constexpr std::uint16_t for_the_owner = 0600; // ssh uses no private key that others may read
    const auto name = key_export_file_name(key.label);
    SecretZip zip;
    zip.add(name + ".pub", as_bytes(key.public_key), for_everybody);
    if (key.private_key)
        zip.add(name, as_bytes(key.private_key->view()), for_the_owner);
    if (key.original_private_key && key.original_format)
        zip.add(name + std::string(extension_of(*key.original_format)),
                as_bytes(key.original_private_key->view()), for_the_owner);
    return std::move(zip).finish();
}

std::string key_export_file_name(std::string_view label) {
    std::string name;
    while (!label.empty()) {
        const auto character = text::take(label);
        text::append(name, text::is_alphanumeric(character) || character == '-' ? character : '_');
    }
    return name.empty() ? "key" : name; // a file without a name can't be unpacked
}

} // namespace velith::vault
