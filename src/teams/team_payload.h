#pragma once

#include "crypto/key_hierarchy.h"
#include "utils/json_text.h"

// A team's name, which the server keeps sealed under the team's key.
namespace velith::teams {

struct TeamPayload {
    std::string name;
    std::int64_t createdAt = 0;
    json::Defaulted<std::int32_t> schemaVersion{1};
};
BOOST_DESCRIBE_STRUCT(TeamPayload, (), (name, createdAt, schemaVersion))

// Both in Base64.
struct TeamPayloadEncryptResult {
    std::string encryptedPayload;
    std::string payloadNonce;
};
BOOST_DESCRIBE_STRUCT(TeamPayloadEncryptResult, (), (encryptedPayload, payloadNonce))

Result<TeamPayloadEncryptResult, CryptoError> seal_team_payload(ByteView plaintext, crypto::KeyView tek,
                                                                std::string_view team_id);

// The step at which reading a payload has failed. Some commands have their own error texts for the steps.
struct PayloadFault {
    enum class Step : std::uint8_t { payload_base64, nonce_base64, nonce_length, opening, utf8, format };

    Step step;
    std::string detail;

    // The text for the page.
    operator std::string() const;
};

struct SealedPayload {
    Bytes sealed;
    crypto::Nonce nonce;
};

struct OpenedPayload {
    crypto::SecureBytes text; // the whole JSON, also members that only newer versions know
    std::string name;
};

Result<SealedPayload, PayloadFault> decode_team_payload(std::string_view encrypted, std::string_view nonce);
Result<OpenedPayload, PayloadFault> open_team_payload(const SealedPayload& payload, crypto::KeyView tek,
                                                      std::string_view team_id);
// Decodes the payload and opens it.
Result<OpenedPayload, PayloadFault> read_team_payload(std::string_view encrypted, std::string_view nonce,
                                                      crypto::KeyView tek, std::string_view team_id);

} // namespace velith::teams
