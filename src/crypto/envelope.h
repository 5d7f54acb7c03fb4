#pragma once

#include "crypto/key_hierarchy.h"
#include "error/vault_error.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

// Every record of the vault is sealed in the same way: its payload under a content key of its own, and that
// key under the account's data key or a team's key.
namespace velith::vault {

// A record as pages, servers and the cache keep it. What is sealed, and the nonces, are Base64.
struct EncryptedRecord {
    std::string id;
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
    std::optional<std::string> teamId;
    std::optional<std::string> personalWorkspaceId;

    bool operator==(const EncryptedRecord&) const = default;
};
BOOST_DESCRIBE_STRUCT(EncryptedRecord, (),
                      (id, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad, teamId,
                       personalWorkspaceId))

enum class RecordKind : std::uint8_t { ssh_key, identity, host, folder, fingerprint };

// The account whose personal records are opened, and its data key.
struct PersonalVault {
    const crypto::SecureBytes& dek;
    std::string_view user_id; // also the id of the account's first workspace
};

struct TeamVault {
    const crypto::SecureBytes* tek; // null when the team's key isn't loaded
    std::string_view team_id;
};

// The payload's text, once the record has proven to be of this kind and in this vault. Log lines begin with
// the caller's name: "[HostManager] decrypt_host_entry".
Result<crypto::SecureBytes, VaultError> open_record(std::string_view caller, RecordKind kind,
                                                    const EncryptedRecord& record,
                                                    const std::variant<PersonalVault, TeamVault>& vault);

// The payload's text of a record that another account shared. `cek` is the content key that came with the
// share; the wrapped key in the record isn't used.
Result<crypto::SecureBytes, VaultError> decrypt_shared_payload(const EncryptedRecord& record,
                                                               std::string_view owner_user_id,
                                                               const crypto::SecureBytes& cek);

// The single steps of opening and sealing a record, for callers that need another order or other error texts.

// What content keys are wrapped under: the data key, which binds each to its record, or a team's key.
struct KeyContext {
    crypto::KeyView key;
    std::optional<std::string_view> entry_id; // set only when `key` is the data key
    std::string_view team_id = {};            // for log lines

    std::string_view name() const { return entry_id ? "DEK" : "TEK"; }
};

struct ContentKey {
    crypto::SecureBytes key;
    crypto::CekWrapResult wrap;
};

Result<ContentKey, CryptoError> new_content_key(const KeyContext& context);
Result<ContentKey, CryptoError> open_content_key(crypto::CekWrapResult wrap, const KeyContext& context);

// A record's sealed parts.
struct SealedParts {
    crypto::CekWrapResult cek;
    Bytes payload;
    crypto::Nonce payload_nonce{};
};

Result<crypto::SecureBytes, CryptoError> open_payload(const SealedParts& parts,
                                                      const crypto::SecureBytes& cek, std::string_view aad);

struct FieldError {
    std::string_view field; // "encrypted_cek", "cek_nonce", "encrypted_payload" or "payload_nonce"
    std::string text;
    std::optional<CryptoError> base64; // absent when the field is only too long or too short
};

Result<SealedParts, FieldError> decode_fields(std::string_view encrypted_cek, std::string_view cek_nonce,
                                              std::string_view encrypted_payload,
                                              std::string_view payload_nonce);

// Takes any struct that has a record's sealed fields.
template <class Record>
Result<SealedParts, FieldError> decode_record(const Record& record) {
    return decode_fields(record.encryptedCek, record.cekNonce, record.encryptedPayload, record.payloadNonce);
}

// The Base64 fields of a newly sealed record.
struct SealedFields {
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
};
BOOST_DESCRIBE_STRUCT(SealedFields, (), (encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad))

// Each call seals with a new nonce. The content key may be new, or the one that the record has had all along.
Result<SealedFields, CryptoError> seal_record(ByteView payload, std::string aad, const ContentKey& key);

} // namespace velith::vault
