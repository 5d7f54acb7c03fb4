/*
 * Turns plaintext into a password-protected backup file and back. A key derived from the password
 * with Argon2id either encrypts the data itself or opens a private key and a secret kept in the
 * header, from which the data's key follows by X25519 and HKDF. The second way lets
 * `seal_to_recipient` write files without the password, once `new_recipient` has made the
 * recipient. Both ways end in `seal`, and `open` reads both. The header is authenticated with the
 * data, so `header_aad` must give the same text on writing and on reading.
 */
#include "vault/backup/file.h"

#include "crypto/agreement.h"
#include "crypto/primitives.h"
#include "utils/base64.h"
#include "utils/json.h"
#include "utils/random.h"
#include "utils/text.h"
#include "vault/backup/fixed_texts.h"

#include <fmt/format.h>

namespace velith::vault::backup_file {

namespace {

namespace texts = backup_texts;
using crypto::KeyView;
using crypto::SecureBytes;
using PublicKey = std::array<std::uint8_t, 32>;

constexpr std::uint32_t written_version = 2;
constexpr std::size_t least_password_length = 8;
constexpr char not_a_backup[] = "This is not a velith backup";
constexpr char unknown_encryption[] = "This backup uses an unknown encryption";
// One text for both causes: when the authentication tag doesn't match, a wrong key and altered
// bytes look the same.
constexpr char not_authentic[] = "Wrong password, or the backup was changed";

Result<Bytes, Refusal> decode_any(std::string_view text) {
    auto bytes = base64::decode(text);
    if (!bytes)
        return Fail(damaged);
    return std::move(*bytes);
}

template <class Array>
Result<Array, Refusal> decode(std::string_view text) {
    const auto fixed = crypto::as_fixed<Array>(TRY(decode_any(text)));
    if (!fixed)
        return Fail(damaged);
    return *fixed;
}

// The order counts: `open_recipient` takes the first half for the private key and the second for
// the secret, and HKDF gives another key if they are swapped.
SecureBytes joined(KeyView first, KeyView second) {
    SecureBytes both(first);
    both.append(second.data(), second.size());
    return both;
}

std::string public_key_text(KeyView private_key) {
    return base64::encode(crypto::x25519_public_key(private_key));
}

// Goes into both `header_aad` and `sealed_key_aad`, which ties salt and cost to the data and to
// the sealed private key.
std::string kdf_part(const KdfHeader& kdf) {
    return fmt::format(texts::kdf_part, kdf.name, kdf.memoryKiB, kdf.iterations, kdf.parallelism, kdf.salt);
}

Result<std::string, Refusal> seal(ByteView plaintext, const SecureBytes& key, KdfHeader kdf,
                                  std::optional<RecipientHeader> recipient) {
    const auto nonce = crypto::random_nonce();
    BackupFile file{
        .format = std::string(texts::format),
        .version = written_version,
        .mode = std::string(recipient ? texts::recipient_mode : texts::password_mode),
        .kdf = std::move(kdf),
        .recipient = std::move(recipient),
        .cipher = {std::string(texts::cipher_name), base64::encode(nonce)},
    };
    // The header must be complete by now, nonce included, since it is authenticated as it stands.
    // `data` is still empty and is no part of that text.
    file.data = base64::encode(
        TRY(crypto::chacha20poly1305_encrypt(plaintext, key.as_array(), nonce, header_aad(file))));
    return encode_file(file);
}

Result<SecureBytes, Refusal> decrypt(ByteView sealed, KeyView key, const crypto::Nonce& nonce,
                                     std::string_view aad) {
    auto plaintext = crypto::chacha20poly1305_decrypt(sealed, key, nonce, aad);
    if (!plaintext)
        return Fail(not_authentic);
    return std::move(*plaintext);
}

Result<BackupFile, Refusal> read_backup_file(std::string_view text) {
    auto file = json::read<BackupFile>(text);
    if (!file || file->format != texts::format)
        return Fail(not_a_backup);
    // Judged before mode and cipher, so a file of format 3 is reported as newer and not as unknown
    // encryption.
    if (file->version != 1 && file->version != written_version)
        return Fail(
            fmt::format("This backup was made by a newer version of velith (format {})", file->version));
    const std::optional<std::string>& mode = file->mode;
    const bool is_known_mode =
        file->version == 1 ? !mode : mode == texts::password_mode || mode == texts::recipient_mode;
    if (file->cipher.name != texts::cipher_name || !is_known_mode)
        return Fail(unknown_encryption);
    // In version 1 `mode` is empty and so unequal to `recipient_mode`, which means that a
    // recipient part is refused there too.
    if (file->recipient.has_value() != (mode == texts::recipient_mode))
        return Fail(damaged);
    return std::move(*file);
}

Result<SecureBytes, Refusal> open_recipient(const RecipientHeader& recipient, const KdfHeader& kdf,
                                            KeyView password_key) {
    const auto secret =
        TRY(open_key(recipient.sealedKey, password_key, sealed_key_aad(recipient.publicKey, kdf)));
    // 32 bytes of private key and 32 of the secret make 64. The fixed-size views below need
    // exactly that.
    if (secret.size() != 2 * KeyView::extent)
        return Fail(damaged);
    const auto private_key = ByteView(secret).first<KeyView::extent>();
    const auto auth_secret = ByteView(secret).last<KeyView::extent>();
    if (public_key_text(private_key) != recipient.publicKey)
        return Fail(not_authentic);
    const auto ephemeral = TRY(decode<PublicKey>(recipient.ephemeralPublicKey));
    return recipient_file_key(private_key, ephemeral, auth_secret, recipient.ephemeralPublicKey,
                              recipient.publicKey);
}

} // namespace

// Counts code points, not bytes: seven "ä" take 14 bytes in UTF-8 and are still refused.
Result<void, Refusal> check_password(const SecureString& password) {
    if (text::count_code_points(password.view()) < least_password_length)
        return Fail(fmt::format("The backup password needs at least {} characters", least_password_length));
    return {};
}

Result<std::string, Refusal> seal_with_password(ByteView plaintext, const SecureString& password,
                                                const crypto::Argon2Params& cost) {
    TRY(check_password(password));
    const auto kdf = new_kdf(cost);
    const auto key = TRY(derive(kdf, password));
    return seal(plaintext, key, kdf, std::nullopt);
}

// The private key leaves this function only sealed under the password's key. `publicKey` and `kdf`
// are authenticated with it, so they have to be stored unchanged beside `sealedKey`, or
// `open_recipient` fails.
Result<Recipient, Refusal> new_recipient(const SecureString& password, const crypto::Argon2Params& cost,
                                         KeyView auth_secret) {
    TRY(check_password(password));
    const auto private_key = crypto::random_key();
    Recipient recipient{.publicKey = public_key_text(private_key.as_array()), .kdf = new_kdf(cost)};
    const auto key = TRY(derive(recipient.kdf, password));
    recipient.sealedKey = TRY(seal_key(joined(private_key.as_array(), auth_secret), key.as_array(),
                                       sealed_key_aad(recipient.publicKey, recipient.kdf)));
    return recipient;
}

// Nonce and data are decoded before `derive`, so a damaged file is refused without the costly
// Argon2 run. With a recipient part, the password's key only opens the sealed private key and is
// then replaced by the file's key.
Result<SecureBytes, Refusal> open(std::string_view text, const SecureString& password) {
    const auto file = TRY(read_backup_file(text));
    const auto nonce = TRY(decode<crypto::Nonce>(file.cipher.nonce));
    const auto sealed = TRY(decode_any(file.data));
    auto key = TRY(derive(file.kdf, password));
    if (file.recipient)
        key = TRY(open_recipient(*file.recipient, file.kdf, key.as_array()));
    return decrypt(sealed, key.as_array(), nonce, header_aad(file));
}

// `auth_secret` must be the one given to `new_recipient`. Nothing here can check it, and with
// another one the file is written but can't be opened. The ephemeral private key is dropped
// afterwards; the header carries its public half, along with the recipient's KDF settings and
// sealed key, so that the password is enough to open the file.
Result<std::string, Refusal> seal_to_recipient(ByteView plaintext, const Recipient& recipient,
                                               KeyView auth_secret) {
    const auto public_key = TRY(decode<PublicKey>(recipient.publicKey));
    const auto ephemeral = crypto::random_key();
    RecipientHeader header{recipient.publicKey, public_key_text(ephemeral.as_array()), recipient.sealedKey};
    const auto key = TRY(recipient_file_key(ephemeral.as_array(), public_key, auth_secret,
                                            header.ephemeralPublicKey, header.publicKey));
    return seal(plaintext, key, recipient.kdf, std::move(header));
}

// Compares header fields without opening anything, so it needs no password and proves nothing
// about the data beyond its being Base64. An unreadable text gives false.
bool is_sealed_to(const Recipient& recipient, std::string_view text) {
    const auto file = read_backup_file(text);
    return file && file->recipient && decode_any(file->data) &&
           Recipient{file->recipient->publicKey, file->kdf, file->recipient->sealedKey} == recipient;
}

// Measures the finished text, in which Base64 turns 3 sealed bytes into 4 characters.
Result<std::string, Refusal> encode_file(const BackupFile& file) {
    auto text = json::to_pretty_text(file);
    if (text.size() > most_file_bytes)
        return Fail(fmt::format("Failed to write backup: {} bytes, and at most {} can be read back",
                                text.size(), most_file_bytes));
    return text;
}

KdfHeader new_kdf(const crypto::Argon2Params& cost) {
    return {std::string(texts::kdf_name), cost.memoryKb, cost.iterations, cost.parallelism,
            base64::encode(random::os_random<std::tuple_size_v<crypto::Salt>>())};
}

Result<SecureBytes, Refusal> derive(const KdfHeader& kdf, const SecureString& password) {
    if (kdf.name != texts::kdf_name)
        return Fail(unknown_encryption);
    const auto within = [](std::uint32_t value, std::uint32_t least, std::uint32_t most) {
        return value >= least && value <= most;
    };
    // The values come from a header that isn't authenticated yet, so the bounds cap what a file
    // can demand: 1048576 KiB is 1 GiB. New files pass here too, so a `cost` out of range fails on
    // writing and not first on reading.
    if (!within(kdf.memoryKiB, 8192, 1048576) || !within(kdf.iterations, 1, 10) ||
        !within(kdf.parallelism, 1, 16))
        return Fail("This backup has unsupported encryption parameters");
    const auto salt = TRY(decode<crypto::Salt>(kdf.salt));
    return crypto::argon2id_derive(as_bytes(password.view()), salt,
                                   {kdf.memoryKiB, kdf.iterations, kdf.parallelism});
}

// Version 1 has its own text without a mode. Changing either text makes the files already written
// with it impossible to open.
std::string header_aad(const BackupFile& file) {
    if (file.version == 1)
        return fmt::format(texts::header_of_version_1, file.format, file.version, kdf_part(file.kdf),
                           file.cipher.name, file.cipher.nonce);
    auto aad = fmt::format(texts::header, file.format, file.version, file.mode.value_or(""),
                           kdf_part(file.kdf), file.cipher.name, file.cipher.nonce);
    if (const auto& recipient = file.recipient)
        aad += fmt::format(texts::recipient_part, recipient->publicKey, recipient->ephemeralPublicKey,
                           recipient->sealedKey.nonce, recipient->sealedKey.data);
    return aad;
}

std::string sealed_key_aad(std::string_view public_key, const KdfHeader& kdf) {
    return fmt::format(texts::sealed_key, public_key, kdf_part(kdf));
}

// Both sides reach the same key: the writer passes the ephemeral private key and the recipient's
// public key, the reader the recipient's private key and the ephemeral public key. The two texts
// must come in the same order on both sides. As `auth_secret` is mixed in, the public key alone
// isn't enough to make a file that opens.
Result<SecureBytes, Refusal> recipient_file_key(KeyView private_key, KeyView other_key, KeyView auth_secret,
                                                std::string_view ephemeral_public_key,
                                                std::string_view public_key) {
    const auto shared = crypto::x25519_shared_secret(private_key, other_key);
    if (!shared)
        return Fail(damaged);
    return crypto::hkdf_sha256(joined(shared->as_array(), auth_secret),
                               fmt::format(texts::file_key, ephemeral_public_key, public_key));
}

Result<SealedKey, Refusal> seal_key(ByteView secret, KeyView key, std::string_view aad) {
    const auto nonce = crypto::random_nonce();
    const auto sealed = TRY(crypto::chacha20poly1305_encrypt(secret, key, nonce, aad));
    return SealedKey{base64::encode(nonce), base64::encode(sealed)};
}

// For a file with a recipient part, a wrong password shows here, before the data is touched.
Result<SecureBytes, Refusal> open_key(const SealedKey& sealed, KeyView key, std::string_view aad) {
    const auto data = TRY(decode_any(sealed.data));
    const auto nonce = TRY(decode<crypto::Nonce>(sealed.nonce));
    return decrypt(data, key, nonce, aad);
}

} // namespace velith::vault::backup_file
