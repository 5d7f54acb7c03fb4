/*
 * Seals a team's payload under the team's key and reads it back. Reading has two halves:
 * decode_team_payload needs no key, and open_team_payload decrypts, checks and parses. Each
 * failure carries its step, so a caller can choose its own text by the step or convert the fault
 * to the usual one.
 */
#include "teams/team_payload.h"

#include "crypto/primitives.h"
#include "utils/base64.h"
#include "utils/json.h"
#include "utils/text.h"

namespace velith::teams {

namespace {

using enum PayloadFault::Step;

// Sealing and opening must use the same text. A payload sealed for team "a" is bound to
// "team_payload|team_id:a" and won't open as team "b", even under the same key. With another
// prefix, stored payloads could no longer be opened.
std::string aad_of(std::string_view team_id) {
    return std::string("team_payload|team_id:").append(team_id);
}

// Marks a CryptoError with the step it came from, so that TRY can pass it on as a PayloadFault.
template <class T>
Result<T, PayloadFault> at_step(PayloadFault::Step step, Result<T, CryptoError> result) {
    if (!result)
        return Fail(PayloadFault{step, result.error().display()});
    return std::move(*result);
}

} // namespace

Result<TeamPayloadEncryptResult, CryptoError> seal_team_payload(ByteView plaintext, crypto::KeyView tek,
                                                                std::string_view team_id) {
    const auto payload = TRY(crypto::wrap_with_aad(plaintext, tek, aad_of(team_id)));
    return TeamPayloadEncryptResult{base64::encode(payload.sealed), base64::encode(payload.nonce)};
}

PayloadFault::operator std::string() const {
    switch (step) {
    case payload_base64:
    case nonce_base64: return detail;
    // Here detail is only the number of bytes, so a nonce of 8 bytes ends in "got 8".
    case nonce_length: return "Invalid payload nonce length: expected 12 bytes, got " + detail;
    case opening: return "Payload decryption failed: " + detail;
    case utf8: return "Decrypted data is not valid UTF-8";
    case format: break;
    }
    return "Invalid team payload format";
}

Result<SealedPayload, PayloadFault> decode_team_payload(std::string_view encrypted, std::string_view nonce) {
    auto sealed = TRY(at_step(payload_base64, base64::decode(encrypted)));
    const auto nonce_bytes = TRY(at_step(nonce_base64, base64::decode(nonce)));
    // The nonce must have exactly 12 bytes, which are 16 characters of Base64.
    const auto fixed_nonce = crypto::as_fixed<crypto::Nonce>(nonce_bytes);
    if (!fixed_nonce)
        return Fail(PayloadFault{nonce_length, std::to_string(nonce_bytes.size())});
    return SealedPayload{std::move(sealed), *fixed_nonce};
}

Result<OpenedPayload, PayloadFault> open_team_payload(const SealedPayload& payload, crypto::KeyView tek,
                                                      std::string_view team_id) {
    auto text = TRY(at_step(
        opening, crypto::chacha20poly1305_decrypt(payload.sealed, tek, payload.nonce, aad_of(team_id))));
    // Checked ahead of the parser, so that bad UTF-8 is reported as its own step and not as a
    // wrong format.
    if (const auto checked = text::check_utf8(as_text(text)); !checked)
        return Fail(PayloadFault{utf8, checked.error()});
    auto record = json::read<TeamPayload>(as_text(text));
    if (!record)
        return Fail(PayloadFault{format, record.error()});
    return OpenedPayload{std::move(text), std::move(record->name)};
}

Result<OpenedPayload, PayloadFault> read_team_payload(std::string_view encrypted, std::string_view nonce,
                                                      crypto::KeyView tek, std::string_view team_id) {
    return open_team_payload(TRY(decode_team_payload(encrypted, nonce)), tek, team_id);
}

} // namespace velith::teams
