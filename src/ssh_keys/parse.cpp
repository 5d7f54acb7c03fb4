/*
 * Turns the text of a private key into a ParsedKey. One test of the text sends it down the PuTTY
 * or the OpenSSH path, and both check what the key derivation would cost before they start it. The
 * first failure on the way ends the parsing and reaches the caller as a message.
 */
#include "ssh_keys/parse.h"

#include "ssh_keys/container.h"
#include "ssh_keys/derivation_cost.h"
#include "ssh_keys/ppk.h"
#include "utils/log.h"

#include <fmt/core.h>

namespace velith::ssh::keys {

namespace {

Result<ParsedKey, std::string> parse_ppk(std::string_view text, std::optional<std::string_view> passphrase) {
    log::debug("[KeyParse] Detected PPK format");
    // Has to stay alive until open_ppk() returns, which works on views into it.
    const auto cleaned = clean(text);
    TRY(check_ppk_argon2_cost(cleaned.view()));
    auto opened = open_ppk(cleaned.view(), passphrase);
    if (!opened)
        return Fail("Failed to parse PPK private key: " + opened.error().reason);
    return std::move(opened->key);
}

Result<ParsedKey, std::string> parse_openssh(std::string_view text,
                                             std::optional<std::string_view> passphrase) {
    log::debug("[KeyParse] Detected OpenSSH format");
    const auto read = TRY(read_container(text));
    const auto& container = read.container;
    // Runs even without a passphrase, so a key that fails this check is not handed back as still
    // encrypted either.
    TRY(check_bcrypt_rounds(container.rounds));
    if (container.is_encrypted() && !passphrase)
        return ParsedKey::still_encrypted(container.public_key);
    if (passphrase)
        log::debug("[KeyParse] Attempting to decrypt with passphrase...");
    auto key = open_container(container, passphrase);
    if (!key) {
        const auto& [message, reason] = key.error();
        if (!container.is_encrypted())
            return Fail(fmt::format("Failed to parse OpenSSH key: {}; fallback: {}", message, reason));
        log::debug("[KeyParse] Standard decrypt failed: {}", message);
        return Fail(fmt::format("Failed to decrypt private key: {} (fallback: {})", message, reason));
    }
    // A passphrase given for an unencrypted key is no error and only shows in the log.
    if (container.is_encrypted())
        log::debug("[KeyParse] Key decrypted successfully");
    else if (passphrase)
        log::debug("[KeyParse] Key is already unencrypted (cipher=none)");
    return std::move(*key);
}

} // namespace

Result<ParsedKey, std::string> parse_private_key(std::string_view text,
                                                 std::optional<std::string_view> passphrase) {
    log::debug("[KeyParse] Starting key parsing...");
    // Whatever is not PuTTY's goes to the OpenSSH reader. Without a passphrase, an encrypted PuTTY
    // key is an error.
    auto key = TRY(is_ppk(text) ? parse_ppk(text, passphrase) : parse_openssh(text, passphrase));
    log::debug("[KeyParse] Key parsing complete");
    return key;
}

} // namespace velith::ssh::keys
