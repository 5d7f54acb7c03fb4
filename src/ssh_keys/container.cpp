/*
 * Reads and writes OpenSSH's own private key format. Reading takes two steps: read_container
 * cleans the text and decodes the open part, public key included, without a passphrase, and
 * open_container then decrypts the private part if need be and checks it. Decryption runs from the
 * passphrase through bcrypt to key and IV, then through the cipher to fields that
 * read_private_part verifies. write_container goes the opposite way and lays out the same fields
 * in the same order.
 */
#include "ssh_keys/container.h"

#include "ssh_keys/armour.h"
#include "ssh_keys/cipher.h"
#include "ssh_keys/fields.h"
#include "utils/log.h"
#include "utils/random.h"
#include "utils/text.h"

#include <botan/pwdhash.h>
#include <fmt/core.h>

namespace velith::ssh::keys {

namespace {

using crypto::SecureBytes;

// The length is given because the zero byte at the end belongs to the mark: 14 characters and that
// byte make 15.
constexpr std::string_view magic{"openssh-key-v1\0", 15};
// Applies to keys written here. For reading, the file names its own number of rounds.
constexpr std::uint32_t written_rounds = 16;

// Key and IV have to be asked for in one call. bcrypt_pbkdf spreads its output over the whole
// length, so a shorter result isn't the beginning of a longer one.
SecureBytes bcrypt(std::string_view passphrase, ByteView salt, std::uint32_t rounds, std::size_t size) {
    static const auto family = Botan::PasswordHashFamily::create_or_throw("Bcrypt-PBKDF");
    SecureBytes key(size);
    family->from_iterations(rounds)->derive_key(key.data(), key.size(), passphrase.data(), passphrase.size(),
                                                salt.data(), salt.size());
    return key;
}

// A file may name any cipher, and that name ends up in messages and in the log. A name with a replaced
// character never becomes a known one, as none of those has a question mark.
std::string printable_name(std::string_view name) {
    constexpr std::size_t longest = 64;
    std::string printable(name.substr(0, longest));
    std::ranges::replace_if(printable, [](char c) { return c < ' ' || c > '~'; }, '?');
    return printable;
}

std::unexpected<OpeningFailure> damaged(std::string reason) {
    return Fail(OpeningFailure::damaged(std::move(reason)));
}

Result<SecureBytes, OpeningFailure> decrypt_private_part(const Container& container,
                                                         std::string_view passphrase) {
    const auto* cipher = find_cipher(container.cipher);
    if (!cipher)
        return Fail(OpeningFailure{fmt::format("The key's cipher {} is not supported", container.cipher),
                                   "Unsupported cipher in fallback: " + container.cipher});
    if (container.derivation != "bcrypt")
        return Fail(
            OpeningFailure{fmt::format("The key's derivation {} is not supported", container.derivation),
                           "Unsupported kdf in fallback: " + container.derivation});
    // decrypt relies on these checks. A private part of 40 bytes fails for a cipher with blocks of
    // 16, and so does a tag on a cipher that has none.
    if (container.rounds == 0 || container.salt.empty() || container.tag.size() != cipher->tag_size ||
        container.private_part.size() % cipher->block_size != 0)
        return damaged("Invalid encryption parameters");
    const auto key = bcrypt(passphrase, container.salt, container.rounds, cipher->key_size + cipher->iv_size);
    auto plain = decrypt(*cipher, key, container.private_part, container.tag);
    // Ciphers without a tag don't report a wrong passphrase here. For them it shows in the check
    // numbers that read_private_part compares.
    if (!plain)
        return Fail(OpeningFailure::wrong_passphrase("Decryption tag mismatch"));
    return std::move(*plain);
}

Result<ParsedKey, OpeningFailure> read_private_part(const Container& container, ByteView plain) {
    wire::Reader reader(plain);
    const auto check = reader.number<std::uint32_t>();
    const auto repeated = reader.number<std::uint32_t>();
    if (reader.failed())
        return damaged("Decrypted payload too short");
    // The same random number is stored twice. After decryption with a wrong key the two agree only
    // by a chance of about one in four billion. In a key that isn't encrypted no passphrase can be
    // at fault, hence the other message.
    if (check != repeated)
        return Fail(
            OpeningFailure{container.is_encrypted() ? "Incorrect passphrase" : "The private key is damaged",
                           "Decryption checkints mismatch"});
    const auto fields = take_fields(reader);
    const auto comment = reader.text();
    if (fields.empty() || reader.failed())
        return damaged("Unreadable private key fields");
    // The padding counts up from 1, so three bytes of it are 1, 2, 3. No padding at all is fine
    // too.
    std::uint8_t next = 1;
    for (const std::uint8_t byte : reader.rest())
        if (byte != next++)
            return damaged("Invalid padding bytes");
    auto key = ParsedKey::from_fields(SecureBytes(fields), comment);
    if (!key)
        return damaged(key.error());
    // The public key stands outside the encrypted part, so it could have been exchanged without
    // the passphrase. This ties it to the private fields.
    if (!key->public_key().is_same_key(container.public_key))
        return damaged("The public key is that of another key");
    return std::move(*key);
}

} // namespace

Result<Container, std::string> decode_container(std::string_view text) {
    const auto bytes = TRY(read_armour(text, openssh_label));
    wire::Reader reader(bytes);
    if (as_text(reader.bytes(magic.size())) != magic)
        return Fail(std::string("Not an OpenSSH private key"));
    // Both names are made printable before anything else uses them, so messages built later from
    // the container can hold them as they are.
    const auto cipher = printable_name(reader.text());
    const auto derivation = printable_name(reader.text());
    wire::Reader options(reader.string());
    const auto keys = reader.number<std::uint32_t>();
    const auto public_blob = reader.string();
    const auto private_part = reader.string();
    if (reader.failed())
        return Fail(std::string("The private key is cut off"));
    if (keys != 1)
        return Fail(std::string("Only single-key OpenSSH blobs supported"));
    // Encryption needs both a cipher and a derivation, so one without the other can't be right.
    if ((cipher == "none") != (derivation == "none"))
        return Fail(std::string("The private key is damaged"));
    // The tag lies behind the private part and isn't counted in that string's length, so all
    // remaining bytes are taken for it. decrypt_private_part compares their number with what the
    // cipher needs.
    Container container{cipher,
                        derivation,
                        {},
                        0,
                        TRY(PublicKey::from_blob(public_blob)),
                        SecureBytes(private_part),
                        Bytes(reader.rest().begin(), reader.rest().end())};
    // With an unknown derivation the options stay unread and decoding still succeeds. The public
    // key can thus be shown, and only opening the key fails.
    if (derivation == "bcrypt") {
        const auto salt = options.string();
        container.salt.assign(salt.begin(), salt.end());
        container.rounds = options.number<std::uint32_t>();
        if (!options.at_end())
            return Fail(std::string("The private key is damaged"));
    }
    return container;
}

Result<ContainerText, std::string> read_container(std::string_view text) {
    auto cleaned = clean(text);
    auto container = decode_container(cleaned.view());
    // The strict attempt goes first, and only if it fails are the lines rebuilt. The text returned
    // is the one that could be decoded, and if neither could, the message holds both reasons.
    if (!container) {
        log::debug("[KeyParse] Initial parse failed, trying normalization fallback");
        cleaned = normalize_openssh_pem(cleaned.view());
        auto mended = decode_container(cleaned.view());
        if (!mended)
            return Fail(fmt::format("Failed to parse OpenSSH key: {}; fallback: {}", container.error(),
                                    mended.error()));
        container = std::move(mended);
    }
    return ContainerText{std::move(*container), std::move(cleaned)};
}

SecureString clean(std::string_view text) {
    text = text::trim(text);
    SecureString cleaned;
    cleaned.reserve(text.size());
    // Each turn copies up to the "\r" and drops just that, so the "\n" leads the next piece:
    // "a\r\nb" becomes "a\nb". A lone "\r" stays.
    for (std::size_t end; (end = text.find("\r\n")) != text.npos; text.remove_prefix(end + 1))
        cleaned.append(text.substr(0, end));
    cleaned.append(text);
    return cleaned;
}

Result<ParsedKey, OpeningFailure> open_container(const Container& container,
                                                 std::optional<std::string_view> passphrase) {
    // This comes before the question of a passphrase, so nobody is asked for one when the key
    // couldn't be used anyway.
    if (!find_algorithm(container.public_key.algorithm()))
        return Fail(OpeningFailure::unsupported_kind());
    // A passphrase given for an open key is ignored.
    if (!container.is_encrypted())
        return read_private_part(container, container.private_part);
    if (!passphrase)
        return Fail(OpeningFailure::without_passphrase());
    return read_private_part(container, TRY(decrypt_private_part(container, *passphrase)));
}

SecureString write_container(const ParsedKey& key, std::optional<std::string_view> passphrase) {
    // An empty passphrase counts as none, and the key is then written unencrypted.
    const auto* cipher = passphrase && !passphrase->empty() ? find_cipher("aes256-ctr") : nullptr;

    const auto check = random::os_random<4>();
    SecureBytes plain;
    wire::put(plain, check);
    wire::put(plain, check);
    wire::put(plain, key.fields());
    wire::put_string(plain, key.comment());
    // Pads to whole blocks, of 8 bytes without a cipher. With aes256-ctr, 150 bytes get ten more,
    // 1 to 10, and reach 160. encrypt depends on this, and read_private_part expects these very
    // values.
    for (std::uint8_t padding = 1; plain.size() % (cipher ? cipher->block_size : 8) != 0; ++padding)
        plain.push_back(padding);

    SecureBytes out(as_bytes(magic));
    wire::put_string(out, cipher ? cipher->name : "none");
    wire::put_string(out, cipher ? "bcrypt" : "none");
    Bytes options;
    Bytes sealed;
    if (cipher) {
        // The IV is derived along with the key, so a new salt changes both. In counter mode, using
        // the same pair for two texts would reveal how they differ.
        const auto salt = random::os_random<16>();
        wire::put_string(options, salt);
        wire::put_number(options, written_rounds);
        sealed = encrypt(
            *cipher, bcrypt(*passphrase, salt, written_rounds, cipher->key_size + cipher->iv_size), plain);
    }
    // Without a cipher the options are an empty string, but it still has to be written, as the
    // reader expects one in this position.
    wire::put_string(out, options);
    wire::put_number<std::uint32_t>(out, 1);
    wire::put_string(out, key.public_blob());
    wire::put_string(out, cipher ? ByteView(sealed) : ByteView(plain));
    return write_armour(out, openssh_label);
}

} // namespace velith::ssh::keys
