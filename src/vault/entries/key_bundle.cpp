/*
 * Packs one SSH key into a ZIP archive: the public key, then the private key and the originally
 * imported text if the entry has them. The names of all files in it start with the cleaned label,
 * and the first file that can't be added ends the work with an error.
 */
#include "vault/entries/key_bundle.h"

#include "utils/text.h"
#include "utils/zip.h"

#include <fmt/core.h>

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
    // A format that isn't in the table is still exported, with a suffix that differs from those of
    // the other two files.
    return ".original";
}

} // namespace

Result<SecretArray<std::uint8_t>, std::string> bundle_key(const SshKey& key) {
    constexpr std::uint16_t for_everybody = 0644;
    constexpr std::uint16_t for_the_owner = 0600; // ssh uses no private key that others may read
    const auto name = key_export_file_name(key.label);
    SecretZip zip;
    const auto add = [&](std::string_view what, std::string_view extension, std::string_view text,
                         std::uint16_t permissions) -> Result<void, std::string> {
        if (const auto added = zip.add(name + std::string(extension), as_bytes(text), permissions); !added)
            return Fail(fmt::format("Failed to create {} key file in ZIP: {}", what, added.error()));
        return {};
    };
    TRY(add("public", ".pub", key.public_key, for_everybody));
    // The private key gets the bare name, as ssh expects of a pair: "web" beside "web.pub".
    if (key.private_key)
        TRY(add("private", "", key.private_key->view(), for_the_owner));
    // The format is needed too, since it decides the suffix.
    if (key.original_private_key && key.original_format)
        TRY(add("original", extension_of(*key.original_format), key.original_private_key->view(),
                for_the_owner));
    return std::move(zip).finish();
}

std::string key_export_file_name(std::string_view label) {
    std::string name;
    // Replaces one character at a time: "web-1 (eu)" becomes "web-1__eu_". Different labels can
    // give the same name, as "a b" and "a_b" do.
    while (!label.empty()) {
        const auto character = text::take(label);
        text::append(name, text::is_alphanumeric(character) || character == '-' ? character : '_');
    }
    return name.empty() ? "key" : name; // a file without a name can't be unpacked
}

} // namespace velith::vault
