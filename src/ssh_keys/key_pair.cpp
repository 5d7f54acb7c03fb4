/*
 * Generates key pairs and describes keys that people paste. Both kinds of new key are first made
 * as private fields and then go through ParsedKey::from_fields, which checks them before anything
 * is written. The two validators end in the same describe, but a private key is opened only when
 * it isn't encrypted.
 */
#include "ssh_keys/key_pair.h"

#include "crypto/primitives.h"
#include "ssh_keys/container.h"
#include "ssh_keys/fields.h"
#include "ssh_keys/openssl_key.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::ssh::keys {

namespace {

crypto::SecureBytes make_rsa_fields() {
    // The size goes through variadic arguments, where OpenSSL reads a size_t for RSA; a plain int
    // would have the wrong type.
    const Pkey key(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{4096}));
    // Empty fields stand for a failure: from_fields finds no algorithm in them, and
    // generate_keypair then reports KeyGenerationFailed.
    return key ? from_openssl(key.get()) : crypto::SecureBytes();
}

SshKeyInfo describe(const PublicKey& key, std::string_view line) {
    return {true, key.kind(), key.fingerprint(), key.comment(), std::string(line), {}};
}

} // namespace

Result<SshKeyPair, SshError> generate_keypair(std::string_view key_type,
                                              std::optional<std::string_view> comment,
                                              std::optional<std::string_view> passphrase) {
    // Lower case serves only the comparisons; the result carries the type as it was asked for, so
    // "RSA" stays "RSA".
    const auto kind = text::lower(key_type);
    if (kind != "ed25519" && kind != "rsa")
        return Fail(SshError::UnsupportedKeyType(
            fmt::format("Unsupported key type: {}. Supported types: ed25519, rsa", key_type)));
    log::info("[SSH KeyGen] generate_keypair: Generating {} key pair (comment: {}, has_passphrase: {})",
              key_type, log::shown(comment), passphrase.has_value());

    const auto key = ParsedKey::from_fields(
        kind == "rsa" ? make_rsa_fields() : make_ed25519_fields(crypto::random_key().as_array()),
        comment.value_or(""));
    if (!key)
        return Fail(SshError::KeyGenerationFailed(key.error()));
    auto private_key = write_container(*key, passphrase);
    log::debug(
        "[SSH KeyGen] generate_keypair: Private key generated - format: OpenSSH, length: {}, lines: {}",
        private_key.size(), std::ranges::count(private_key, '\n'));
    const auto& public_key = key->public_key();
    const auto fingerprint = public_key.fingerprint();
    log::info("[SSH KeyGen] generate_keypair: Key pair generated successfully (fingerprint: {})",
              fingerprint);
    // The comment comes from the public key, not from the argument, as from_blob has removed
    // control characters from it.
    return SshKeyPair{public_key.line(), std::move(private_key), fingerprint, std::string(key_type),
                      public_key.comment()};
}

Result<SshKeyInfo, SshError> validate_public_key(std::string_view line) {
    const auto key = PublicKey::from_line(line);
    if (!key)
        return Fail(SshError::KeyValidationFailed("Invalid public key format: " + key.error()));
    // Gives back the line as it was pasted, not one rebuilt from the key.
    return describe(*key, line);
}

Result<SshKeyInfo, SshError> validate_private_key(std::string_view text) {
    const auto invalid = [](const std::string& reason) {
        return Fail(SshError::KeyValidationFailed("Invalid OpenSSH key format: " + reason));
    };
    const auto container = decode_container(text);
    if (!container)
        return invalid(container.error());
    // For an encrypted key, valid means only that the container and its public half could be read.
    // The private part stays unchecked, and its comment unseen.
    if (container->is_encrypted())
        return describe(container->public_key, container->public_key.line());
    // Opening finds a damaged private half and brings the comment. The error passes on the reason,
    // which can say more than the message for people.
    const auto key = open_container(*container, {});
    if (!key)
        return invalid(key.error().reason);
    return describe(key->public_key(), key->public_key().line());
}

} // namespace velith::ssh::keys
