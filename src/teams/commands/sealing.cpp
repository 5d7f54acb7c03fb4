// What is sealed and opened with a team's loaded key: its name, and its records.
#include "teams/commands/commands.h"
#include "teams/loaded_key.h"
#include "teams/team_payload.h"
#include "utils/base64.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/map_error.h"

namespace velith::teams {

namespace {

using key_manager::KeyManagerState;
using Text = std::string;

// Seals the team's name and creation time with the loaded key. Both locks are held to the end: the
// account's, so that the user who was checked stays the owner, and the teams', because key points
// to a key that they hold.
Result<TeamPayloadEncryptResult, Refusal>
tm_encrypt_team_payload(KeyManagerState& account, TeamKeyManagerState& teams, const Text& team_id,
                        const Text& name, std::int64_t created_at, const Text& user_id) {
    log::debug("[Teams] tm_encrypt_team_payload: Encrypting payload for team {}", team_id);
    const auto keys = account.lock();
    TRY(keys->require_user(user_id));
    const auto team_keys = teams.lock();
    const auto key = loaded_key(*team_keys, team_id);
    if (!key) {
        log::error("[Teams] tm_encrypt_team_payload: {}", key.error());
        return Fail(key.error());
    }
    // The name and the time are sealed as one JSON text. The team's id goes in as well, and
    // tm_decrypt_team_payload has to pass the same id to open it.
    const auto text = json::to_text(TeamPayload{name, created_at});
    auto sealed = TRY(seal_team_payload(as_bytes(text), (*key)->tek.as_array(), team_id));
    log::debug("[Teams] tm_encrypt_team_payload: Successfully encrypted team {} payload", team_id);
    return sealed;
}

constexpr std::string_view decrypting = "[Teams] tm_decrypt_team_payload:";

// Writes the log line for the failed step and makes the refusal for the page. Steps 4 and 5 have
// no line here, since they concern the loaded key, and tm_decrypt_team_payload deals with that
// itself.
std::unexpected<Refusal> refuse_payload(const PayloadFault& fault, const Text& team_id) {
    // The log line for each step that can fail: {0} is the team and {1} the detail.
    constexpr std::string_view lines[] = {
        "STEP1 FAILED - base64 decode of encrypted_payload failed for team {0}: {1}",
        "STEP2 FAILED - base64 decode of payload_nonce failed for team {0}: {1}",
        "STEP3 FAILED - invalid payload nonce length: expected 12, got {1} bytes for team {0}",
        "STEP6 FAILED - chacha20poly1305 decryption failed for team {0}: {1}",
        "STEP7 FAILED - invalid UTF-8 for team {0}: {1}",
        "STEP8 FAILED - JSON parse failed for team {0}: {1}",
    };
    // The step's number is the index into the table, so the lines must stand in the order of the
    // enumerators: opening has to be 3 to get the STEP6 line. A new step needs its line at the
    // same place, or this would read past the end or log the wrong text. As the format is chosen
    // at run time, a mistake in a placeholder shows only when that line is used.
    log::error("{} {}", decrypting,
               fmt::format(fmt::runtime(lines[std::to_underlying(fault.step)]), team_id, fault.detail));
    // For this step the page gets the detail after a fixed text. The other steps use the text that
    // Refusal makes of the fault.
    if (fault.step == PayloadFault::Step::opening)
        return Fail(Refusal("Team payload decryption failed: " + fault.detail));
    return Fail(Refusal(fault));
}

// Works in three parts: decoding covers steps 1 to 3, the loaded key steps 4 and 5, and opening
// steps 6 to 8. Decoding comes before the lock, so input that is malformed is refused without
// waiting for the team keys.
Result<Text, Refusal> tm_decrypt_team_payload(TeamKeyManagerState& teams, const Text& team_id,
                                              const Text& encrypted, const Text& nonce) {
    log::info("{} Called for team {} | encryptedPayload len={} | payloadNonce len={}", decrypting, team_id,
              encrypted.size(), nonce.size());
    const auto sealed = decode_team_payload(encrypted, nonce);
    if (!sealed)
        return refuse_payload(sealed.error(), team_id);
    // decode_team_payload does these three steps in one call, so their success can be logged only
    // afterwards. If one fails, none of the three lines appears, just the failure.
    log::debug("{} STEP1 OK - decoded encryptedPayload to {} bytes", decrypting, sealed->sealed.size());
    log::debug("{} STEP2 OK - decoded payloadNonce to {} bytes", decrypting, sealed->nonce.size());
    log::debug("{} STEP3 OK - nonce is 12 bytes", decrypting);
    // Must be held until the payload is open, because tek below is a reference into the loaded key
    // and not a copy.
    const auto team_keys = teams.lock();
    const auto key = loaded_key(*team_keys, team_id);
    if (!key) {
        log::error("{} STEP4 FAILED - team key not loaded: {}", decrypting, team_id);
        return Fail(key.error());
    }
    const auto& tek = (*key)->tek;
    log::debug("{} STEP4 OK - TEK found, len={}", decrypting, tek.size());
    log::debug("{} STEP5 OK - TEK is {} bytes", decrypting, tek.size());
    auto opened = open_team_payload(*sealed, tek.as_array(), team_id);
    if (!opened)
        return refuse_payload(opened.error(), team_id);
    log::debug("{} STEP6 OK - decrypted {} bytes", decrypting, opened->text.size());
    log::debug("{} STEP7 OK - decoded valid UTF-8 payload, {} bytes", decrypting, opened->text.size());
    log::info("{} SUCCESS - team {}", decrypting, team_id);
    // Only the name goes to the page, not the rest of the payload. It is moved out, which is why
    // opened isn't const.
    return std::move(opened->name);
}

// The associated data for an entry, with the type that its payload names. A payload that isn't JSON is sealed
// all the same.
Result<Text, CryptoError> aad_for(const Text& team_id, const Text& entry_id, const SecureString& payload) {
    // Whoever opens the entry must build the same text again from the team, the entry and the
    // type, so changing the type of a stored record means sealing it anew. A payload such as plain
    // "hello" doesn't parse and is sealed with no type.
    const auto value = json::parse(payload.view());
    return team_entry_aad(team_id, entry_id, value ? json::text_member(*value, "type") : std::nullopt);
}

// The shared end of tm_create_vault_entry and tm_encrypt_team_entry; command only names the caller
// in the log. The associated data must be ready by now, so that the locks are held just for the
// check of the user and the sealing.
Result<vault::SealedFields, Refusal> seal_entry(std::string_view command, KeyManagerState& account,
                                                TeamKeyManagerState& teams, const Text& team_id,
                                                const SecureString& payload, const Text& aad,
                                                const Text& user_id) {
    const auto keys = account.lock();
    TRY(keys->require_user(user_id));
    // The teams are locked for this one call, while the account stays locked around it. An error
    // is logged and then returned as it is, on the same path as a success.
    auto sealed = teams.lock()->encrypt_for_team(team_id, as_bytes(payload.view()), aad);
    if (!sealed)
        log::error("[Teams] {}: Encryption failed: {}", command, sealed.error().display());
    return sealed;
}

// Seals the entry and gives the sealed fields back; it stores nothing itself. The caller chooses
// entry_id, and the result is bound to it, so the record must be kept under that same id.
Result<vault::SealedFields, Refusal> tm_create_vault_entry(KeyManagerState& account,
                                                           TeamKeyManagerState& teams, const Text& team_id,
                                                           const SecureString& payload, const Text& entry_id,
                                                           const Text& user_id) {
    log::info("[Teams] tm_create_vault_entry: Creating vault entry {} for team {}", entry_id, team_id);
    const auto aad = TRY(aad_for(team_id, entry_id, payload));
    log::debug("[Teams] tm_create_vault_entry: AAD: {}", aad);
    auto sealed = TRY(seal_entry("tm_create_vault_entry", account, teams, team_id, payload, aad, user_id));
    log::info("[Teams] tm_create_vault_entry: Successfully created vault entry: {}", entry_id);
    return sealed;
}

// Seals just as tm_create_vault_entry does and differs only in what it logs. For a record that
// exists already, entry_id must be the record's own id, or its associated data would no longer
// match.
Result<vault::SealedFields, Refusal> tm_encrypt_team_entry(KeyManagerState& account,
                                                           TeamKeyManagerState& teams, const Text& team_id,
                                                           const SecureString& payload, const Text& entry_id,
                                                           const Text& user_id) {
    log::debug("[Teams] tm_encrypt_team_entry: Encrypting entry for team {}", team_id);
    const auto aad = TRY(aad_for(team_id, entry_id, payload));
    return seal_entry("tm_encrypt_team_entry", account, teams, team_id, payload, aad, user_id);
}

// If the record's content key is still wrapped with an older team key, the last two members hold it wrapped
// with the current one, for the record to take over. Otherwise they are absent.
struct TeamWriteBinding {
    // The version of the team key that the write goes with, set whether or not the content key was
    // wrapped anew.
    std::int32_t tekVersion = 0;
    std::optional<std::string> encryptedCek;
    std::optional<std::string> cekNonce;
};
BOOST_DESCRIBE_STRUCT(TeamWriteBinding, (), (tekVersion, encryptedCek, cekNonce))

Result<Bytes, Text> decode_argument(std::string_view name, const Text& text) {
    // The argument's name goes into the message, so the page can tell which of several base64
    // texts was bad.
    return map_error(base64::decode(text), [&](const CryptoError& error) {
        return fmt::format("Invalid {}: {}", name, error.display());
    });
}

// Finds out which version of the team key a write goes with, and wraps the record's content key
// anew if need be. The user is checked before the arguments are decoded, so a wrong user is told
// so even if the arguments are bad too.
Result<TeamWriteBinding, Refusal> tm_bind_team_write(KeyManagerState& account, TeamKeyManagerState& teams,
                                                     const Text& team_id, const Text& encrypted_cek,
                                                     const Text& cek_nonce, const Text& user_id,
                                                     std::optional<std::int32_t> from_version) {
    const auto keys = account.lock();
    TRY(keys->require_user(user_id));
    auto sealed = TRY(decode_argument("encryptedCek", encrypted_cek));
    // The nonce can fail in two ways: text that isn't base64 gives "Invalid cekNonce:" with the
    // reason, while good base64 of the wrong size gives "Invalid cekNonce length".
    const auto nonce = crypto::as_fixed<crypto::Nonce>(TRY(decode_argument("cekNonce", cek_nonce)));
    if (!nonce)
        return Fail("Invalid cekNonce length");
    const auto bound = teams.lock()->bind_team_write(team_id, {std::move(sealed), *nonce}, from_version);
    if (!bound) {
        log::warn("[Teams] tm_bind_team_write: team {}: {}", team_id, bound.error().display());
        return Fail(bound.error());
    }
    // Both halves of the new wrap are set together or not at all, as a content key is of no use
    // with the nonce of another wrap. With version 3 and nothing wrapped anew the result is 3 and
    // two absent members.
    if (const auto& wrap = bound->rewrapped)
        return TeamWriteBinding{bound->version, base64::encode(wrap->sealed), base64::encode(wrap->nonce)};
    return TeamWriteBinding{bound->version};
}

} // namespace

void register_sealing_commands(shell::Commands& commands) {
    commands.add("tm_encrypt_team_payload", tm_encrypt_team_payload);
    commands.add("tm_decrypt_team_payload", tm_decrypt_team_payload);
    commands.add("tm_create_vault_entry", tm_create_vault_entry);
    commands.add("tm_encrypt_team_entry", tm_encrypt_team_entry);
    commands.add("tm_bind_team_write", tm_bind_team_write);
}

} // namespace velith::teams
