/*
 * Tells a key's format from its text alone: first by PuTTY's opening words, then by the label of
 * the armour. A label has to match as a whole, so the order of the table doesn't matter.
 */
#include "ssh_keys/format.h"

#include "ssh_keys/armour.h"
#include "utils/text.h"

namespace velith::ssh::keys {

std::optional<Format> detect_format(std::string_view text) {
    // Both PKCS#8 labels give the same format, so pem_pkcs8 doesn't tell whether the key is
    // encrypted.
    constexpr struct {
        std::string_view label;
        Format format;
    } labels[] = {
        {openssh_label, Format::open_ssh},    {"RSA PRIVATE KEY", Format::pem_rsa},
        {"DSA PRIVATE KEY", Format::pem_dsa}, {"EC PRIVATE KEY", Format::pem_ec},
        {"PRIVATE KEY", Format::pem_pkcs8},   {"ENCRYPTED PRIVATE KEY", Format::pem_pkcs8},
    };

    text = text::trim_start(text);
    if (text.starts_with("PuTTY-User-Key-File-2:"))
        return Format::ppk_v2;
    if (text.starts_with("PuTTY-User-Key-File-3:"))
        return Format::ppk_v3;
    const auto armour = private_armour(text);
    for (const auto& [label, format] : labels)
        if (armour && armour->label == label)
            return format;
    return std::nullopt;
}

} // namespace velith::ssh::keys
