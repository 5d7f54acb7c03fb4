/*
 * Turns the text of a key file into what is stored: an OpenSSH container and the facts of its
 * public half. import_key picks the path by format. An OpenSSH file keeps its own text with mended
 * lines, while a PEM or PuTTY key is opened, written anew as a container and stored along with its
 * original text.
 */
#include "ssh_keys/import.h"

#include "ssh_keys/container.h"
#include "ssh_keys/derivation_cost.h"
#include "ssh_keys/key_file.h"
#include "ssh_keys/pem.h"
#include "ssh_keys/ppk.h"
#include "utils/log.h"

namespace velith::ssh::keys {

namespace {

// Leaves the two original fields empty, which is right for an OpenSSH file; import_foreign fills
// them in afterwards.
ImportedKey describe(const PublicKey& key, SecureString private_key) {
    return {.private_key = std::move(private_key),
            .original_private_key = {},
            .original_format = {},
            .public_key = key.line(),
            .fingerprint = key.fingerprint(),
            .key_type = key.kind(),
            .comment = key.comment().empty() ? std::nullopt : std::optional(key.comment())};
}

Result<ImportedKey, std::string> import_openssh(std::string_view text,
                                                std::optional<std::string_view> passphrase) {
    auto [container, own_text] = TRY(read_container(text));
    const auto kind = container.public_key.kind();
    // The file of a security key holds no private key: that stays in the device.
    if (kind == Kind::sk_ecdsa || kind == Kind::sk_ed25519)
        return Fail(std::string("A security-key (FIDO2) key cannot be copied"));
    // Has to come before open_container, which runs as many rounds as the file asks for.
    TRY(check_bcrypt_rounds(container.rounds));
    // Opening proves that the passphrase fits and gives the comment, which lies in the private
    // part. The stored text isn't made from the opened key, so it stays encrypted as it was.
    const auto key = open_container(container, passphrase);
    if (!key)
        return Fail(key.error().message);
    // Without a line end at its end ssh-keygen refuses the key.
    if (!own_text.view().ends_with('\n'))
        own_text.append("\n");
    return describe(key->public_key(), std::move(own_text));
}

Result<ImportedKey, std::string> import_foreign(std::string_view text, Format format,
                                                std::optional<std::string_view> passphrase) {
    const auto cleaned = clean(text);
    const bool is_ppk = format == Format::ppk_v2 || format == Format::ppk_v3;
    // The cost is read from the same cleaned text that open_ppk gets, and before any derivation
    // starts.
    if (is_ppk)
        TRY(check_ppk_argon2_cost(cleaned.view()));
    const auto opened = is_ppk ? open_ppk(cleaned.view(), passphrase) : open_pem(cleaned.view(), passphrase);
    if (!opened)
        return Fail(opened.error().message);
    // A passphrase given for a file that wasn't encrypted is dropped here, or the new container
    // would be locked under a passphrase that the original never had.
    const auto& [key, was_encrypted] = *opened;
    auto imported =
        describe(key.public_key(), write_container(key, was_encrypted ? passphrase : std::nullopt));
    // The original is the caller's text as it came, not the cleaned one.
    imported.original_private_key = SecureString(text);
    imported.original_format = format;
    return imported;
}

} // namespace

Result<ImportedKey, std::string> import_key(std::string_view text,
                                            std::optional<std::string_view> passphrase) {
    // An empty passphrase counts as none, so both paths below see either nothing or at least one
    // character.
    if (passphrase && passphrase->empty())
        passphrase.reset();
    const auto format = detect_format(text);
    if (!format)
        return Fail(std::string(not_a_private_key));
    return *format == Format::open_ssh ? import_openssh(text, passphrase)
                                       : import_foreign(text, *format, passphrase);
}

Result<ImportedKey, std::string> import_key_blocking(std::string_view text,
                                                     std::optional<std::string_view> passphrase) {
    // Logs the size and whether there is a passphrase, never the key's text or the passphrase. An
    // empty passphrase still shows as true, since import_key drops it later.
    log::info("[SSH KeyImport] Importing a key ({} bytes, has_passphrase: {})", text.size(),
              passphrase.has_value());
    auto imported = import_key(text, passphrase);
    if (imported)
        log::info("[SSH KeyImport] Imported a key (type: {}, fingerprint: {})",
                  json::word_of(imported->key_type), imported->fingerprint);
    else
        log::warn("[SSH KeyImport] Import failed: {}", imported.error());
    return imported;
}

} // namespace velith::ssh::keys
