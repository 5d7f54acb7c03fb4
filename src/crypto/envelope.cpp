/*
 * Opens and seals records in two layers: a vault key opens the record's content key, and the
 * content key opens the payload. open_record first compares the AAD with the record and the vault,
 * then decodes the fields, chooses the vault key, unwraps and decrypts. The same AAD goes into the
 * decryption, which fails if the text was altered after sealing. decrypt_shared_payload has no
 * unwrapping step, as its caller brings the content key. For sealing, a ContentKey from
 * new_content_key or open_content_key goes to seal_record.
 */
#include "crypto/envelope.h"

#include "crypto/binding.h"
#include "crypto/decode_exact.h"
#include "crypto/primitives.h"
#include "crypto/workspace_binding.h"
#include "utils/base64.h"
#include "utils/log.h"
#include "utils/text.h"

#include <fmt/core.h>

namespace velith::vault {

namespace {

struct Rules {
    std::string_view team_type; // the word for this kind in records of teams
    bool is_entry = false;      // keys and identities
    // False for fingerprints, whose personal records skip the workspace check.
    bool in_workspace = true;
};

// The kind's number is the index, so the rows must stand in the order of RecordKind: host is 2 and
// takes the third row. A new kind needs a row of its own at the same position.
constexpr Rules rules_of(RecordKind kind) {
    constexpr Rules rules[] = {
        {.team_type = "ssh-key", .is_entry = true},
        {.team_type = "identity", .is_entry = true},
        {.team_type = "unknown"},
        {.team_type = "unknown"},
        {.team_type = "unknown", .in_workspace = false},
    };
    return rules[static_cast<std::size_t>(kind)];
}

// Only the first check that fails is reported. So the order of the checks decides which error the caller
// gets, and it differs between the kinds of records.
Result<void, VaultError> check(const Rules& rules, const EncryptedRecord& record, const PersonalVault& vault,
                               std::string_view) {
    // Keys and identities are compared with their id before the workspace, and a text that names
    // no record passes here. The other kinds are compared after the workspace, by the stricter
    // function.
    if (rules.is_entry)
        TRY(verify_aad_binding(record.payloadAad, record.id));
    if (rules.in_workspace)
        TRY(crypto::verify_personal_workspace_binding(record.payloadAad, record.id,
                                                      record.personalWorkspaceId, vault.user_id));
    if (!rules.is_entry)
        TRY(verify_record_aad_binding(record.payloadAad, record.id));
    return {};
}

Result<void, VaultError> check(const Rules& rules, const EncryptedRecord& record, const TeamVault& vault,
                               std::string_view caller) {
    const auto bound =
        verify_team_entry_aad_binding(record.payloadAad, record.id, vault.team_id, rules.team_type);
    // A key or identity reports a wrong binding at once. For the other kinds a missing team key
    // comes first: a host with both faults gives "Team key not loaded", an identity with both
    // gives the binding error.
    if (!bound && rules.is_entry)
        return bound;
    // key_context dereferences this pointer without a test of its own, so it relies on this check
    // having passed.
    if (!vault.tek) {
        log::error("{}: Team key not loaded for team {}", caller, vault.team_id);
        return Fail(VaultError::Crypto(fmt::format("Team key not loaded: {}", vault.team_id)));
    }
    return bound;
}

// The entry id in the result makes open_content_key choose the unwrapping that is bound to the
// record. The context only holds views, so the vault's key and the record must outlive it.
Result<KeyContext, VaultError> key_context(const EncryptedRecord& record, const PersonalVault& vault) {
    if (!crypto::checked_key(vault.dek))
        return Fail(VaultError::Crypto("Invalid DEK length"));
    return KeyContext{vault.dek.as_array(), record.id};
}

Result<KeyContext, VaultError> key_context(const EncryptedRecord&, const TeamVault& vault) {
    if (!crypto::checked_key(*vault.tek))
        return Fail(VaultError::Crypto("Invalid TEK length"));
    // Without an entry id, the content key is unwrapped with the text that all team records share.
    return KeyContext{vault.tek->as_array()};
}

// The name goes into FieldError::field for callers to tell fields apart, the label into the
// message.
struct FieldName {
    std::string_view name;
    std::string_view label;
};

constexpr FieldName cek_field{"encrypted_cek", "CEK"};
constexpr FieldName cek_nonce_field{"cek_nonce", "CEK nonce"};
constexpr FieldName payload_field{"encrypted_payload", "payload"};
constexpr FieldName payload_nonce_field{"payload_nonce", "payload nonce"};

// Keeps the decoder's error next to the message, so that a caller can build its own text from it.
Result<Bytes, FieldError> decode_field(std::string_view text, const FieldName& field) {
    auto bytes = base64::decode(text);
    if (!bytes)
        return Fail(FieldError{field.name,
                               fmt::format("Invalid {} Base64: {}", field.label, bytes.error().display()),
                               bytes.error()});
    return std::move(*bytes);
}

Result<crypto::Nonce, FieldError> as_nonce(const Bytes& bytes, const FieldName& field) {
    const auto nonce = crypto::as_fixed<crypto::Nonce>(bytes);
    if (!nonce)
        return Fail(FieldError{field.name,
                               fmt::format("Invalid {} length: {} (expected {})", field.label, bytes.size(),
                                           std::tuple_size_v<crypto::Nonce>),
                               std::nullopt});
    return *nonce;
}

// The UTF-8 test runs only on text that has been authenticated. So InvalidPayload means that the
// sealed bytes themselves weren't UTF-8, while DecryptionFailed means that key, nonce, AAD or
// ciphertext don't fit together.
Result<crypto::SecureBytes, VaultError> open_text(const SealedParts& parts, const crypto::SecureBytes& cek,
                                                  std::string_view aad) {
    auto text = open_payload(parts, cek, aad);
    if (!text)
        return Fail(VaultError::DecryptionFailed(text.error().display()));
    if (const auto checked = text::check_utf8(as_text(*text)); !checked)
        return Fail(VaultError::InvalidPayload(
            fmt::format("Invalid UTF-8 in decrypted payload: {}", checked.error())));
    return std::move(*text);
}

} // namespace

Result<crypto::SecureBytes, VaultError> open_record(std::string_view caller, RecordKind kind,
                                                    const EncryptedRecord& record,
                                                    const std::variant<PersonalVault, TeamVault>& vault) {
    const auto rules = rules_of(kind);
    const bool is_own_entry = rules.is_entry && std::holds_alternative<PersonalVault>(vault);
    // Has to come before key_context, which needs a loaded team key.
    TRY(std::visit([&](const auto& place) { return check(rules, record, place, caller); }, vault));

    if (is_own_entry)
        log::debug("{}: Decoding Base64 payload", caller);
    auto parts = decode_record(record);
    if (!parts)
        return Fail(VaultError::InvalidPayload(parts.error().text));

    // The key's length is tested after decoding, so a record with broken Base64 gives
    // InvalidPayload even if the vault key is unusable too.
    const auto context =
        TRY(std::visit([&](const auto& place) { return key_context(record, place); }, vault));
    log::debug("{}: Unwrapping CEK with {}", caller, context.name());
    // Only the wrapped key is moved out of the parts; the payload and its nonce are still needed
    // below.
    const auto cek = open_content_key(std::move(parts->cek), context);
    if (!cek)
        return Fail(VaultError::Crypto(cek.error().display()));

    log::debug("{}: Decrypting {}with CEK", caller, is_own_entry ? "" : "payload ");
    return open_text(*parts, cek->key, record.payloadAad);
}

Result<crypto::SecureBytes, VaultError> decrypt_shared_payload(const EncryptedRecord& record,
                                                               std::string_view owner_user_id,
                                                               const crypto::SecureBytes& cek) {
    // With owner u1, a text with "user_id:u2" stops here. A text without that field is compared as
    // if it named the owner, and the checks below decide.
    if (aad_field(record.payloadAad, "user_id").value_or(owner_user_id) != owner_user_id)
        return Fail(VaultError::Crypto("Entry metadata names another owner"));
    TRY(verify_record_aad_binding(record.payloadAad, record.id));
    TRY(crypto::verify_personal_workspace_binding(record.payloadAad, record.id, record.personalWorkspaceId,
                                                  owner_user_id));
    auto payload = decode_field(record.encryptedPayload, payload_field);
    if (!payload)
        return Fail(VaultError::InvalidPayload(payload.error().text));
    // Broken Base64 and a wrong length give the same error here, unlike in decode_fields.
    const auto nonce = crypto::decode_exact<crypto::Nonce>(record.payloadNonce);
    if (!nonce)
        return Fail(VaultError::InvalidPayload("Invalid payload nonce"));
    // The wrapped key stays empty, as open_payload reads only the payload and its nonce.
    return open_text({{}, std::move(*payload), *nonce}, cek, record.payloadAad);
}

// With an entry id the wrap is bound to that record and won't open under another id.
Result<ContentKey, CryptoError> new_content_key(const KeyContext& context) {
    auto key = crypto::random_key();
    auto wrap =
        TRY(context.entry_id ? crypto::wrap_personal_cek(key.as_array(), context.key, *context.entry_id)
                             : crypto::wrap_cek(key.as_array(), context.key));
    return ContentKey{std::move(key), std::move(wrap)};
}

Result<ContentKey, CryptoError> open_content_key(crypto::CekWrapResult wrap, const KeyContext& context) {
    auto key = TRY(context.entry_id
                       ? crypto::unwrap_personal_cek(wrap.sealed, wrap.nonce, context.key, *context.entry_id)
                       : crypto::unwrap_cek(wrap.sealed, wrap.nonce, context.key));
    // Hands the wrap back unchanged, so that seal_record can write a new payload next to the same
    // wrapped key.
    return ContentKey{std::move(key), std::move(wrap)};
}

Result<crypto::SecureBytes, CryptoError> open_payload(const SealedParts& parts,
                                                      const crypto::SecureBytes& cek, std::string_view aad) {
    return crypto::chacha20poly1305_decrypt(parts.payload, cek.as_array(), parts.payload_nonce, aad);
}

Result<SealedParts, FieldError> decode_fields(std::string_view encrypted_cek, std::string_view cek_nonce,
                                              std::string_view encrypted_payload,
                                              std::string_view payload_nonce) {
    // All four fields are decoded before a nonce is measured. A short CEK nonce together with a
    // malformed payload is therefore reported as the payload's error.
    auto cek = TRY(decode_field(encrypted_cek, cek_field));
    const auto cek_nonce_bytes = TRY(decode_field(cek_nonce, cek_nonce_field));
    auto payload = TRY(decode_field(encrypted_payload, payload_field));
    const auto payload_nonce_bytes = TRY(decode_field(payload_nonce, payload_nonce_field));
    return SealedParts{{std::move(cek), TRY(as_nonce(cek_nonce_bytes, cek_nonce_field))},
                       std::move(payload),
                       TRY(as_nonce(payload_nonce_bytes, payload_nonce_field))};
}

// Only the payload is encrypted here; the wrapped content key is copied from the ContentKey. The
// AAD is returned with the fields because opening the record needs exactly this text.
Result<SealedFields, CryptoError> seal_record(ByteView payload, std::string aad, const ContentKey& key) {
    const auto sealed = TRY(crypto::wrap_with_aad(payload, key.key.as_array(), aad));
    return SealedFields{base64::encode(key.wrap.sealed), base64::encode(key.wrap.nonce),
                        base64::encode(sealed.sealed), base64::encode(sealed.nonce), std::move(aad)};
}

} // namespace velith::vault
