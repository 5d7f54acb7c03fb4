/*
 * Reads PuTTY key files of versions 2 and 3. read_file() splits the text into a File whose views
 * point into that text, so the text must outlive it. open_ppk() then derives the keys from the
 * passphrase, decrypts the private part in place, checks the MAC over the result, and only after
 * that rearranges the fields into SSH's order for ParsedKey. read_ppk_header() stops after the
 * split and uses just the public half.
 */
#include "ssh_keys/ppk.h"

#include "crypto/primitives.h"
#include "ssh_keys/cipher.h"
#include "ssh_keys/derivation_cost.h"
#include "ssh_keys/fields.h"
#include "ssh_keys/openssl.h"
#include "utils/base64.h"
#include "utils/hex.h"
#include "utils/number.h"
#include "utils/text.h"

#include <array>

namespace velith::ssh::keys {

namespace {

using crypto::SecureBytes;

// The lines of a PuTTY key, which have a fixed order. After the first wrong line everything is empty, and
// failed() is true.
class Lines {
  public:
    explicit Lines(std::string_view text) : lines_(text::split(text, '\n')) {}

    // Takes the next line, which must be the name, a colon, a space and the value. In "Encryption:
    // none" the value starts at 10 + 2 = 12.
    std::string_view value(std::string_view name) {
        const auto line = next();
        if (!line.starts_with(name) || !line.substr(name.size()).starts_with(": "))
            failed_ = true;
        return failed_ ? std::string_view() : line.substr(name.size() + 2);
    }

    std::uint32_t number(std::string_view name) {
        const auto number = text::read_number_after_plus<std::uint32_t>(value(name));
        if (!number)
            failed_ = true;
        return number.value_or(0);
    }

    // Reads a line that tells how many lines of Base64 follow, and then those.
    SecureBytes block(std::string_view name) {
        SecureString body;
        // A count beyond the end of the text does no harm: next() sets failed_ at the first
        // missing line, and the loop ends.
        for (auto left = number(name); left > 0 && !failed_; --left)
            body.append(next());
        auto bytes = base64::decode<SecureBytes>(body.view());
        if (!bytes)
            failed_ = true;
        return failed_ ? SecureBytes() : std::move(*bytes);
    }

    bool failed() const { return failed_; }

  private:
    std::string_view next() {
        if (at_ == lines_.size())
            failed_ = true;
        return failed_ ? std::string_view() : lines_[at_++];
    }

    std::vector<std::string_view> lines_;
    std::size_t at_ = 0;
    bool failed_ = false;
};

struct Argon2 {
    std::string_view form;
    crypto::Argon2Params params;
    Bytes salt;
};

struct File {
    bool is_version_3 = false;
    std::string_view algorithm;
    std::string_view encryption;
    std::string_view comment;
    SecureBytes public_blob;
    std::optional<Argon2> argon2;
    // Encrypted as read. open_ppk() replaces it with the decrypted bytes, padding included, which
    // is what mac_of() needs.
    SecureBytes private_part;
    std::string mac; // in hexadecimal
};

struct FileKeys {
    // 32 bytes of key, then 16 of IV. Both members stay empty for an unencrypted version 3 file.
    SecureBytes cipher_key_and_iv;
    SecureBytes mac_key;
};

std::optional<File> read_file(std::string_view text) {
    File file;
    Lines lines(text);
    file.is_version_3 = text.starts_with("PuTTY-User-Key-File-3");
    // Anything but version 3 must have the first line of version 2, or reading fails here.
    file.algorithm = lines.value(file.is_version_3 ? "PuTTY-User-Key-File-3" : "PuTTY-User-Key-File-2");
    file.encryption = lines.value("Encryption");
    file.comment = lines.value("Comment");
    file.public_blob = lines.block("Public-Lines");
    // These lines stand between the two blocks, and only in an encrypted version 3 file.
    if (file.is_version_3 && file.encryption != "none") {
        Argon2 argon2;
        argon2.form = lines.value("Key-Derivation");
        argon2.params.memoryKb = lines.number("Argon2-Memory");
        argon2.params.iterations = lines.number("Argon2-Passes");
        argon2.params.parallelism = lines.number("Argon2-Parallelism");
        auto salt = hex::decode(lines.value("Argon2-Salt"));
        if (!salt)
            return std::nullopt;
        argon2.salt = std::move(*salt);
        file.argon2 = std::move(argon2);
    }
    file.private_part = lines.block("Private-Lines");
    file.mac = text::ascii_lower(lines.value("Private-MAC"));
    return lines.failed() ? std::nullopt : std::optional(std::move(file));
}

SecureBytes sha1(std::initializer_list<ByteView> parts) {
    SecureBytes message;
    for (const auto part : parts)
        wire::put(message, part);
    SecureBytes digest(20);
    EVP_Q_digest(nullptr, "SHA1", nullptr, message.data(), message.size(), digest.data(), nullptr);
    return digest;
}

FileKeys version_2_keys(std::string_view passphrase) {
    constexpr std::size_t key_size = 32;
    constexpr std::size_t iv_size = 16;
    FileKeys keys;
    // Two hashes, with the counters 0 and 1 in front of the passphrase, make 2 * 20 = 40 bytes.
    for (const std::uint8_t number : {0, 1})
        wire::put(keys.cipher_key_and_iv,
                  sha1({std::array<std::uint8_t, 4>{0, 0, 0, number}, as_bytes(passphrase)}));
    // Cutting to 32 first matters: growing from 40 straight to 48 would leave 8 bytes of hash in
    // the IV, which has to be all zeros.
    keys.cipher_key_and_iv.resize(key_size);
    keys.cipher_key_and_iv.resize(key_size + iv_size);
    keys.mac_key = sha1({as_bytes("putty-private-key-file-mac-key"), as_bytes(passphrase)});
    return keys;
}

Result<FileKeys, OpeningFailure> version_3_keys(const File& file, std::string_view passphrase) {
    // An unencrypted file has no derivation, and its MAC uses an empty key.
    if (!file.argon2)
        return FileKeys{};
    // The position in this list is cast to Argon2Form, so the order must stay that of the enum.
    constexpr std::string_view forms[] = {"Argon2d", "Argon2i", "Argon2id"};
    const auto* form = std::ranges::find(forms, file.argon2->form);
    if (form == std::end(forms))
        return Fail(OpeningFailure::damaged("Unknown key derivation"));
    // 80 bytes are 32 of cipher key, 16 of IV and 32 of MAC key, in that order.
    const auto all = crypto::argon2_derive(static_cast<crypto::Argon2Form>(form - forms),
                                           as_bytes(passphrase), file.argon2->salt, file.argon2->params, 80);
    if (!all)
        return Fail(OpeningFailure::damaged(all.error().display()));
    return FileKeys{SecureBytes(ByteView(*all).first(48)), SecureBytes(ByteView(*all).last(32))};
}

// The parts go in as SSH strings in this fixed order, the private part decrypted. Only the bytes
// that the hash filled are returned: 20 for SHA-1, 32 for SHA-256.
std::string mac_of(const File& file, ByteView mac_key) {
    SecureBytes message;
    for (const auto text : {file.algorithm, file.encryption, file.comment})
        wire::put_string(message, text);
    wire::put_string(message, file.public_blob);
    wire::put_string(message, file.private_part);
    std::array<std::uint8_t, 32> code;
    std::size_t size = 0;
    const std::uint8_t none = 0; // OpenSSL takes no null pointer for an empty key
    EVP_Q_mac(nullptr, "HMAC", nullptr, file.is_version_3 ? "SHA256" : "SHA1", nullptr,
              mac_key.empty() ? &none : mac_key.data(), mac_key.size(), message.data(), message.size(),
              code.data(), code.size(), &size);
    return to_hex(ByteView(code).first(size));
}

// PuTTY keeps the private fields apart from the public ones, and in another order.
SecureBytes fields_of(const File& file) {
    wire::Reader public_fields(file.public_blob);
    wire::Reader private_fields(file.private_part);
    const auto algorithm = public_fields.text();
    if (algorithm == "ssh-rsa") {
        const auto e = public_fields.string();
        const auto n = public_fields.string();
        const auto d = private_fields.string();
        const auto p = private_fields.string();
        const auto q = private_fields.string();
        // The coefficient comes last in PuTTY's order but fourth here, so d, p and q must be read
        // before this call. The public blob also has e before n, the reverse of this list.
        return make_fields(algorithm, {n, e, d, private_fields.string(), p, q});
    }
    if (algorithm == "ssh-ed25519") {
        // PuTTY writes the seed as a number with the lowest byte first, and so without the zeros at its end.
        SecureBytes seed(private_fields.string());
        // A seed that was written in 31 bytes gets its last zero back.
        seed.resize(32);
        return make_ed25519_fields(seed.as_array());
    }
    // For DSA and ECDSA the private form is the public blob followed by one secret number, so
    // nothing has to move.
    SecureBytes fields;
    wire::put(fields, file.public_blob);
    wire::put_string(fields, private_fields.string());
    return fields;
}

} // namespace

Result<ForeignKey, OpeningFailure> open_ppk(std::string_view text,
                                            std::optional<std::string_view> passphrase) {
    auto file = read_file(text);
    if (!file)
        return Fail(OpeningFailure::damaged("Unreadable lines"));
    if (!find_algorithm(file->algorithm))
        return Fail(OpeningFailure::unsupported_kind());
    const bool is_encrypted = file->encryption != "none";
    if (is_encrypted && !passphrase)
        return Fail(OpeningFailure::without_passphrase());
    // A passphrase for an unencrypted file is ignored; version 2 then derives its MAC key from an
    // empty one.
    const auto secret = is_encrypted ? *passphrase : std::string_view();
    const auto keys = file->is_version_3 ? TRY(version_3_keys(*file, secret)) : version_2_keys(secret);
    if (is_encrypted) {
        const auto* cipher = find_cipher("aes256-cbc");
        // CBC works on whole blocks of 16 bytes, so a length such as 40 is refused before
        // decrypt() is called.
        if (file->encryption != cipher->name || file->private_part.size() % cipher->block_size != 0)
            return Fail(OpeningFailure::damaged("Invalid encryption"));
        file->private_part = *decrypt(*cipher, keys.cipher_key_and_iv, file->private_part);
    }
    // Decryption yields some bytes with a wrong key too, and the MAC is what tells. An encrypted
    // file with a damaged comment therefore also counts as a wrong passphrase.
    if (mac_of(*file, keys.mac_key) != file->mac)
        return Fail(is_encrypted ? OpeningFailure::wrong_passphrase()
                                 : OpeningFailure::damaged("The MAC does not fit"));
    auto key = ParsedKey::from_fields(fields_of(*file), file->comment);
    if (!key)
        return Fail(OpeningFailure::damaged(key.error()));
    // The Ed25519 fields are made from the seed alone, so their public key can differ from the
    // file's even though the MAC fits.
    if (!std::ranges::equal(key->public_blob(), file->public_blob))
        return Fail(OpeningFailure::damaged("The public key is that of another key"));
    return ForeignKey{std::move(*key), is_encrypted};
}

// The MAC is not compared, since that takes the decrypted private part.
Result<KeyFileHeader, OpeningFailure> read_ppk_header(std::string_view text) {
    const auto file = read_file(text);
    if (!file)
        return Fail(OpeningFailure::damaged("Unreadable lines"));
    auto key = PublicKey::from_blob(file->public_blob, file->comment);
    if (!key)
        return Fail(OpeningFailure::damaged(key.error()));
    return KeyFileHeader{file->is_version_3 ? Format::ppk_v3 : Format::ppk_v2, file->encryption != "none",
                         std::move(*key)};
}

} // namespace velith::ssh::keys
