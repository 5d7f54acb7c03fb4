/*
 * Reads what a key file shows without a passphrase, with a reader for each family of formats. An
 * OpenSSH text goes in as it came, since read_container mends it, while PEM and PuTTY texts are
 * cleaned first.
 */
#include "ssh_keys/key_file.h"

#include "ssh_keys/container.h"
#include "ssh_keys/pem.h"
#include "ssh_keys/ppk.h"

namespace velith::ssh::keys {

static Result<KeyFileHeader, std::string> read_openssh_header(std::string_view text) {
    const auto container = TRY(read_container(text)).container;
    // This public half stays in the header when an unencrypted key doesn't open: that failure
    // isn't reported here.
    KeyFileHeader header{Format::open_ssh, container.is_encrypted(), container.public_key};
    // The comment lies in the private part, so only a key that isn't encrypted shows it.
    if (!header.is_encrypted)
        if (const auto key = open_container(container, {}))
            header.public_key = key->public_key();
    return header;
}

static Result<KeyFileHeader, OpeningFailure> read_pem_header(std::string_view text, Format format) {
    // Trying without a passphrase sorts the files into three: opened, encrypted, or failed for
    // another reason.
    const auto opened = open_pem(text, {});
    if (opened)
        return KeyFileHeader{format, false, opened->key.public_key()};
    // An OpeningFailure has no code, so its message tells the cases apart. This one must stay
    // different from the messages of the other failures, or they would pass for encrypted keys.
    if (opened.error().message == OpeningFailure::without_passphrase().message)
        return KeyFileHeader{format, true, {}};
    return Fail(opened.error());
}

Result<KeyFileHeader, std::string> read_key_file_header(std::string_view text) {
    const auto format = detect_format(text);
    if (!format)
        return Fail(std::string(not_a_private_key));
    if (*format == Format::open_ssh)
        return read_openssh_header(text);
    const auto cleaned = clean(text);
    auto header = *format == Format::ppk_v2 || *format == Format::ppk_v3
                      ? read_ppk_header(cleaned.view())
                      : read_pem_header(cleaned.view(), *format);
    if (!header)
        return Fail(header.error().message);
    return std::move(*header);
}

} // namespace velith::ssh::keys
