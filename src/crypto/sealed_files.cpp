/*
 * Keeps small JSON records in files encrypted with ChaCha20-Poly1305 under a key derived from a
 * device subkey. A file is the 12-byte nonce followed by the sealed text, and the sealed text is
 * one JSON object with a version and the payload under a configured name. Saving builds that
 * object, seals it and replaces the file; loading goes the other way and checks the version before
 * it hands out the payload. The same `aad` has to be given for both, or the file doesn't open.
 */
#include "crypto/sealed_files.h"

#include "crypto/primitives.h"
#include "utils/files.h"

#include <fmt/format.h>

namespace velith::crypto {

std::string account_file_stem(std::string_view account_id) {
    return to_hex(sha256(as_bytes(account_id)));
}

// `label` separates stores: one subkey with two labels gives two keys. `member_` is only a view,
// so the text behind `member` must outlive the instance.
SealedFiles::SealedFiles(ByteView device_subkey, std::string_view label, std::string_view member,
                         std::uint32_t version)
    : key_(hkdf_sha256(device_subkey, label)), member_(member), version_(version) {}

Result<std::optional<std::string>, SealedFileError> SealedFiles::read(const std::filesystem::path& path) {
    auto file = read_file(path);
    if (file)
        return std::move(*file);
    // ENOTDIR means that a part of the path is no directory, so the file can't exist either. Any
    // other error is reported, so that the caller doesn't take an unreadable file for an absent
    // one.
    if (file.error().code == ENOENT || file.error().code == ENOTDIR)
        return std::nullopt;
    return Fail(SealedFileError{SealedFileError::Kind::not_read, file.error().text});
}

Result<SecureString, std::string> SealedFiles::open_payload(ByteView file, std::string_view aad) const {
    constexpr std::size_t nonce_size = std::tuple_size_v<Nonce>;
    if (file.size() < nonce_size)
        return Fail(std::string("too short"));
    // The dereference relies on the size check above: `first` gives exactly 12 bytes, which
    // `as_fixed` accepts.
    const auto nonce = *as_fixed<Nonce>(file.first(nonce_size));
    const auto plaintext = chacha20poly1305_decrypt(file.subspan(nonce_size), key_.as_array(), nonce, aad);
    if (!plaintext)
        return Fail(plaintext.error().display());

    json::Reader reader(as_text(*plaintext));
    std::string_view version;
    std::string_view payload;
    if (reader.next() != json::Reader::Kind::object)
        reader.wrong_type("a map");
    else if (reader.begin_object()) {
        // Members other than these two are skipped without an error. Both results are views that
        // own nothing, which is why the payload leaves as a SecureString.
        for (std::string key; reader.next_member(key);)
            reader.skip(key == "version" ? &version : key == member_ ? &payload : nullptr);
    }
    // Has to come before the values are used: text that breaks off after both members were found
    // is still refused here.
    if (!reader.finish())
        return Fail(reader.take_error());

    const auto value = json::parse(version);
    const auto number = value ? value->whole() : std::nullopt;
    if (!number)
        return Fail(std::string("no version"));
    // With `version_` 1, a file that says 2 fails with "format 2".
    if (*number != version_)
        return Fail(fmt::format("format {}", *number));
    if (payload.empty())
        return Fail(fmt::format("no {}", member_));
    return SecureString(payload);
}

Result<void, std::string> SealedFiles::save_payload(const std::filesystem::path& path, std::string_view aad,
                                                    std::string_view payload) const {
    // For version 1 and member "keys" this starts as {"version":1,"keys": and the payload follows
    // unquoted, so it must already be JSON. Only this prefix passes through an ordinary string;
    // the secret payload is appended to the SecureString.
    SecureString plaintext(fmt::format(R"({{"version":{},"{}":)", version_, member_));
    plaintext.append(payload).append("}");
    // One key seals each file of the instance, so every save needs a fresh nonce;
    // ChaCha20-Poly1305 doesn't survive a repeated one.
    const auto nonce = random_nonce();
    const auto sealed = chacha20poly1305_encrypt(as_bytes(plaintext.view()), key_.as_array(), nonce, aad);
    if (!sealed)
        return Fail(sealed.error().display());
    std::string file(as_text(nonce));
    file.append(as_text(*sealed));

    const auto folder = path.parent_path();
    if (folder.empty())
        return Fail(std::string("store has no directory"));
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error)
        return Fail(IoError::from_code(error.value()).text);
    // The temporary file lies in the same folder: "a.bin" becomes "a.tmp-" and 12 hexadecimal
    // digits. The random part keeps two saves at once from writing to the same temporary file.
    auto temporary = path;
    temporary.replace_extension("tmp-" + to_hex(generate_random_bytes(6)));
    if (const auto written = replace_file(path, file, temporary); !written)
        return Fail(written.error().text);
    return {};
}

} // namespace velith::crypto
