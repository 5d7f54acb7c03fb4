/*
 * Describes a vault record after decryption and the shapes in which it is passed on. A payload
 * text becomes a JSON value and then an SshKey or an Identity, held in one variant so that loading
 * and caching can treat both alike. EntryMetadata has no member for private keys, passphrases or
 * passwords, while EntryData wraps it and adds optional members for those secrets and the
 * remaining fields.
 */
#pragma once

#include "error/vault_error.h"
#include "ssh_keys/certificate.h"
#include "utils/json.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <optional>
#include <string>
#include <variant>
#include <vector>

// An SSH key or an identity of the vault, once its payload is open.
namespace velith::vault {

struct Fido2DeviceInfo {
    std::string name;
    std::optional<std::string> aaguid;
};
// Boost.Describe sees just the members listed here. A member added to the struct but not to the
// list compiles and is silently missing wherever the description is used, so change both together.
BOOST_DESCRIBE_STRUCT(Fido2DeviceInfo, (), (name, aaguid))

struct SshKey {
    std::string key_type; // "sk-ecdsa" and "sk-ed25519" live on a security key
    // Absent when the key lives on a security key. Bulk loading goes by this absence, not by
    // key_type, when it decides that there is nothing to parse.
    std::optional<SecureString> private_key;
    std::optional<std::string> key_handle;
    std::optional<Fido2DeviceInfo> device_info;
    bool verify_required = false;
    bool pin_enforced_by_key = false;
    std::string label;
    // Compared with the public half of a parsed private key before that is cached for this entry,
    // so it has to change together with private_key.
    std::string public_key;
    std::optional<SecureString> original_private_key; // as it was imported
    std::optional<std::string> original_format;
    // Counts as part of the key: if an entry is loaded again with the same private_key but another
    // passphrase, its cached parsed key is dropped.
    std::optional<SecureString> passphrase;
    std::string fingerprint;
    std::optional<std::string> comment;
    std::int64_t created_at = 0; // in milliseconds
    std::optional<SecureString> certificate;
    std::optional<std::string> icon;
};

struct Identity {
    std::string label;
    std::string username;
    std::optional<SecureString> password;
    std::optional<std::string> ssh_key_id;
    std::optional<std::string> notes;
    std::optional<std::vector<std::string>> tags;
    std::int64_t created_at = 0;
    std::optional<std::string> icon;
    std::optional<std::string> made_for; // a hash of the address for which it was remembered
};

using DecryptedVaultEntry = std::variant<SshKey, Identity>;

// Gives a reference, not a copy: copy the label if the entry may be moved or dropped before the
// label is used.
const std::string& label_of(const DecryptedVaultEntry& entry);

// Values of a type that isn't expected count as absent, and unknown members are passed over.
Result<DecryptedVaultEntry, VaultError> parse_vault_payload(std::string_view text);
Result<json::Value, VaultError> parse_payload(std::string_view text);
// Like its counterpart for identities, it returns the variant, so callers needn't convert the
// result.
Result<DecryptedVaultEntry, VaultError> parse_ssh_key_payload(const json::Value& payload);
Result<DecryptedVaultEntry, VaultError> parse_identity_payload(const json::Value& payload);

// What lists show of an entry.
struct EntryMetadata {
    std::string entryId;
    std::string entryType;
    std::string label;
    json::Omitted<std::string> fingerprint;
    json::Omitted<std::string> keyType;
    json::Omitted<std::string> username;
    std::int64_t createdAt = 0;
    json::Omitted<bool> hasCertificate;
    json::Omitted<std::int64_t> certValidBefore; // in seconds; -1 for ever
    json::Omitted<std::string> icon;
    json::Omitted<std::string> madeFor;
};
BOOST_DESCRIBE_STRUCT(EntryMetadata, (),
                      (entryId, entryType, label, fingerprint, keyType, username, createdAt, hasCertificate,
                       certValidBefore, icon, madeFor))

EntryMetadata build_entry_metadata(std::string_view entry_id, const DecryptedVaultEntry& entry);

struct EntryData {
    EntryMetadata metadata;
    json::Omitted<SecureString> privateKey;
    json::Omitted<SecureString> passphrase;
    json::Omitted<SecureString> password;
    json::Omitted<std::string> publicKey;
    json::Omitted<std::string> keyType;
    json::Omitted<std::string> comment;
    json::Omitted<std::string> notes;
    json::Omitted<std::vector<std::string>> tags;
    json::Omitted<std::string> sshKeyId;
    json::Omitted<SecureString> originalPrivateKey;
    json::Omitted<std::string> originalFormat;
    json::Omitted<std::string> keyHandle;
    json::Omitted<Fido2DeviceInfo> deviceInfo;
    json::Omitted<bool> verifyRequired;
    json::Omitted<bool> pinEnforcedByKey;
    json::Omitted<SecureString> certificate;
    json::Omitted<ssh::keys::CertificateMetadata> certificateMetadata;
};
BOOST_DESCRIBE_STRUCT(EntryData, (),
                      (metadata, privateKey, passphrase, password, publicKey, keyType, comment, notes, tags,
                       sshKeyId, originalPrivateKey, originalFormat, keyHandle, deviceInfo, verifyRequired,
                       pinEnforcedByKey, certificate, certificateMetadata))

// Private keys, passphrases and passwords only when asked for.
EntryData build_entry_data(EntryMetadata metadata, const DecryptedVaultEntry& entry, bool include_sensitive);

} // namespace velith::vault
