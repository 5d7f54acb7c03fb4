/*
 * Exposes the key functions as named commands. Each wrapper adapts the arguments, mostly by
 * turning owned strings into views, calls the function that does the work and passes on its result
 * or error. Import also turns exceptions into errors, and two certificate commands put a prefix
 * before theirs. register_commands ties the names to the functions.
 */
#include "ssh_keys/commands/commands.h"

#include "ssh_keys/certificate.h"
#include "ssh_keys/import.h"
#include "ssh_keys/key_pair.h"

namespace velith::ssh::keys {

namespace {

using Passphrase = std::optional<SecureString>;

// The view points into the passphrase, which has to outlive it. An empty passphrase stays distinct
// from none.
std::optional<std::string_view> view(const Passphrase& passphrase) {
    return passphrase ? std::optional(passphrase->view()) : std::nullopt;
}

// Only the error changes: "x" with the prefix "Invalid certificate: " becomes "Invalid
// certificate: x". A value is moved through.
template <class T>
Result<T, std::string> with_prefix(std::string_view prefix, Result<T, std::string> result) {
    if (!result)
        return Fail(std::string(prefix).append(result.error()));
    return std::move(*result);
}

Result<std::optional<Format>, std::string> ssh_detect_key_format(const SecureString& content) {
    return detect_format(content.view());
}

Result<ImportedKey, std::string> ssh_import_key(const SecureString& content, const Passphrase& passphrase) {
    // An exception during import becomes an ordinary error, so the caller has one kind of failure
    // to handle.
    try {
        return import_key_blocking(content.view(), view(passphrase));
    } catch (const std::exception& fault) {
        return Fail(std::string("Key import task failed: ") + fault.what());
    }
}

Result<SshKeyPair, SshError> ssh_generate_keypair(const std::string& key_type,
                                                  const std::optional<std::string>& comment,
                                                  const Passphrase& passphrase) {
    return generate_keypair(key_type, comment, view(passphrase));
}

Result<SshKeyInfo, SshError> ssh_validate_public_key(const std::string& line) {
    return validate_public_key(line);
}

// The passphrase isn't needed: the public half of a key stands open in its file.
Result<SshKeyInfo, SshError> ssh_validate_private_key(const SecureString& text, const Passphrase&) {
    return validate_private_key(text.view());
}

Result<CertificateMetadata, std::string> ssh_parse_certificate(const std::string& certificate) {
    return with_prefix("Invalid certificate: ", parse_certificate(certificate));
}

Result<CertificateValidation, std::string> ssh_validate_certificate(const std::string& certificate,
                                                                    const std::string& public_key) {
    // No clock is passed, so the certificate's period is measured against the system time.
    return with_prefix("Certificate validation failed: ", validate_certificate(certificate, public_key));
}

} // namespace

// Callers find a command by its string, so renaming one here breaks them even though the code
// still compiles.
void register_commands(shell::Commands& commands) {
    commands.add("ssh_detect_key_format", ssh_detect_key_format);
    commands.add("ssh_import_key", ssh_import_key);
    commands.add("ssh_generate_keypair", ssh_generate_keypair);
    commands.add("ssh_validate_public_key", ssh_validate_public_key);
    commands.add("ssh_validate_private_key", ssh_validate_private_key);
    commands.add("ssh_parse_certificate", ssh_parse_certificate);
    commands.add("ssh_validate_certificate", ssh_validate_certificate);
    // This one needs no wrapper, as its arguments and errors already have the right form.
    commands.add("ssh_check_companion_certificate", find_companion_certificate);
}

} // namespace velith::ssh::keys
