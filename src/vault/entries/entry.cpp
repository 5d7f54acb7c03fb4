#include "vault/entries/entry.h"

#include "utils/entry_icon.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fmt/core.h>

namespace velith::vault {

namespace {

template <class T>
Result<T, VaultError> required(std::optional<T> value, std::string_view key) {
    if (!value)
        return Fail(VaultError::MissingField(std::string(key)));
    return std::move(*value);
}

Result<std::string, VaultError> required_text(const json::Value& payload, std::string_view key) {
    return required(json::text_member(payload, key), key);
}

Result<std::int64_t, VaultError> created_at(const json::Value& payload) {
    const auto* value = payload.find("createdAt");
    return required(value ? value->integer() : std::nullopt, "createdAt");
}

bool is_true(const json::Value* value) {
    return value && value->boolean() == true;
}

std::optional<std::string> icon_of(const json::Value& payload) {
    const auto* icon = payload.find("icon");
    return icon ? icon_id(*icon) : std::nullopt;
}

std::optional<Fido2DeviceInfo> device_info(const json::Value* device) {
    auto name = device ? json::text_member(*device, "name") : std::nullopt;
    if (!name)
        return std::nullopt;
    return Fido2DeviceInfo{std::move(*name), json::text_member(*device, "aaguid")};
}

std::string_view format_of(std::string_view key) {
    constexpr std::pair<std::string_view, std::string_view> formats[] = {
        {"-----BEGIN OPENSSH", "OpenSSH"}, {"-----BEGIN RSA", "PEM-RSA"},  {"-----BEGIN EC", "PEM-EC"},
        {"-----BEGIN DSA", "PEM-DSA"},     {"PuTTY-User-Key-File", "PPK"},
    };
    for (const auto& [start, format] : formats)
        if (key.starts_with(start))
            return format;
    return "unknown";
}

std::optional<ssh::keys::CertificateMetadata> certificate_of(const SshKey& key) {
    if (!key.certificate)
        return std::nullopt;
    auto metadata = ssh::keys::parse_certificate(key.certificate->view());
    return metadata ? std::optional(std::move(*metadata)) : std::nullopt;
}

} // namespace

const std::string& label_of(const DecryptedVaultEntry& entry) {
    return std::visit([](const auto& one) -> const std::string& { return one.label; }, entry);
}

Result<DecryptedVaultEntry, VaultError> parse_vault_payload(std::string_view text) {
    const auto payload = TRY(parse_payload(text));
    const auto type = json::text_member(payload, "type");
    if (type == "identity")
        return parse_identity_payload(payload);
    if (type == "ssh-key")
        return parse_ssh_key_payload(payload);
    return Fail(VaultError::InvalidPayload("Not a key or an identity"));
}

Result<json::Value, VaultError> parse_payload(std::string_view text) {
    auto payload = json::parse(text);
    if (!payload)
        return Fail(VaultError::InvalidPayload("Failed to parse payload JSON: " + payload.error()));
    return std::move(*payload);
}

Result<DecryptedVaultEntry, VaultError> parse_ssh_key_payload(const json::Value& payload) {
    log::debug("[VaultManager] parse_ssh_key_payload: Parsing SSH key from decrypted payload");
    SshKey key;
    key.key_type = TRY(required_text(payload, "keyType"));
    const bool is_fido2 = key.key_type == "sk-ecdsa" || key.key_type == "sk-ed25519";

    key.private_key = json::text_member<SecureString>(payload, "privateKey");
    if (key.private_key)
        log::debug("[VaultManager] parse_ssh_key_payload: Private key extracted - format: {}, length: {}, "
                   "lines: {}",
                   format_of(key.private_key->view()), key.private_key->size(),
                   text::count_lines(key.private_key->view()));
    else if (is_fido2)
        log::debug("[VaultManager] parse_ssh_key_payload: FIDO2 key detected (no private key) - type: {}",
                   key.key_type);
    else
        return Fail(VaultError::MissingField("privateKey"));

    key.key_handle = json::text_member(payload, "keyHandle");
    key.device_info = device_info(payload.find("deviceInfo"));
    if (is_fido2) {
        if (!key.key_handle)
            return Fail(VaultError::MissingField("keyHandle"));
        key.pin_enforced_by_key = is_true(payload.find("pinEnforcedByKey"));
        key.verify_required = key.pin_enforced_by_key || is_true(payload.find("verifyRequired"));
    }

    key.label = TRY(required_text(payload, "label"));
    key.public_key = TRY(required_text(payload, "publicKey"));
    key.original_private_key = json::text_member<SecureString>(payload, "originalPrivateKey");
    key.original_format = json::text_member(payload, "originalFormat");
    key.passphrase = json::text_member<SecureString>(payload, "passphrase");
    key.fingerprint = json::text_member(payload, "fingerprint").value_or("");
    key.comment = json::text_member(payload, "comment");
    key.created_at = TRY(created_at(payload));
    key.certificate = json::text_member<SecureString>(payload, "certificate");
    key.icon = icon_of(payload);
    return key;
}

Result<DecryptedVaultEntry, VaultError> parse_identity_payload(const json::Value& payload) {
    Identity identity;
    identity.label = TRY(required_text(payload, "label"));
    identity.username = TRY(required_text(payload, "username"));
    identity.password = json::text_member<SecureString>(payload, "password");
    identity.ssh_key_id = json::text_member(payload, "sshKeyId");
    identity.notes = json::text_member(payload, "notes");
    if (const auto* tags = payload.find("tags"); tags && tags->array())
        identity.tags = json::texts_of(*tags->array());
    identity.created_at = TRY(created_at(payload));
    identity.icon = icon_of(payload);
    identity.made_for = json::text_member(payload, "madeFor");
    return identity;
}

EntryMetadata build_entry_metadata(std::string_view entry_id, const DecryptedVaultEntry& entry) {
    if (const auto* identity = std::get_if<Identity>(&entry))
        return {.entryId = std::string(entry_id),
                .entryType = "identity",
                .label = identity->label,
                .username = identity->username,
                .createdAt = identity->created_at,
                .icon = identity->icon,
                .madeFor = identity->made_for};

    const auto& key = std::get<SshKey>(entry);
    EntryMetadata metadata{.entryId = std::string(entry_id),
                           .entryType = "ssh-key",
                           .label = key.label,
                           .fingerprint = key.fingerprint,
                           .keyType = key.key_type,
                           .createdAt = key.created_at,
                           .icon = key.icon};
    if (key.certificate)
        metadata.hasCertificate = true;
    if (const auto certificate = certificate_of(key))
        metadata.certValidBefore = static_cast<std::int64_t>(certificate->validBefore);
    return metadata;
}

EntryData build_entry_data(EntryMetadata metadata, const DecryptedVaultEntry& entry, bool include_sensitive) {
    EntryData data{.metadata = std::move(metadata)};
    if (const auto* identity = std::get_if<Identity>(&entry)) {
        data.sshKeyId = identity->ssh_key_id;
        data.notes = identity->notes;
        data.tags = identity->tags;
        if (include_sensitive)
            data.password = identity->password;
        return data;
    }

    const auto& key = std::get<SshKey>(entry);
    data.publicKey = key.public_key;
    data.keyType = key.key_type;
    data.comment = key.comment;
    data.keyHandle = key.key_handle;
    data.deviceInfo = key.device_info;
    data.originalFormat = key.original_format;
    if (key.key_handle) {
        data.verifyRequired = key.verify_required;
        data.pinEnforcedByKey = key.pin_enforced_by_key;
    }
    data.certificate = key.certificate;
    data.certificateMetadata = certificate_of(key);
    if (include_sensitive) {
        data.privateKey = key.private_key;
        data.passphrase = key.passphrase;
        data.originalPrivateKey = key.original_private_key;
    }
    return data;
}

} // namespace velith::vault
