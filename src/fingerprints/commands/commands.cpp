#include "fingerprints/commands/commands.h"

#include "error/app_error.h"
#include "fingerprints/lookup_hash.h"
#include "fingerprints/manager.h"
#include "fingerprints/opening.h"
#include "fingerprints/sealing.h"

namespace velith::fingerprints {

namespace {

using key_manager::KeyManager;
using key_manager::KeyManagerState;
using teams::TeamKeyManager;
using teams::TeamKeyManagerState;
using Text = std::string;
using OptionalText = std::optional<std::string>;

Result<FingerprintInfo, Refusal> open(const KeyManager& account, TeamKeyManagerState& teams,
                                      const EncryptedFingerprintRecord& record) {
    if (record.teamId)
        return decrypt_team_fingerprint_record(record, *teams.lock(), *record.teamId);
    if (!account.session())
        return Fail(AppError::NotLoggedIn());
    return decrypt_fingerprint_record(record, account.session()->dek);
}

// Holds the key manager's lock until the record is stored, so that no other account signs in meanwhile.
Result<FingerprintInfo, Refusal> fingerprint_load(FingerprintManagerState& fingerprints,
                                                  KeyManagerState& account, TeamKeyManagerState& teams,
                                                  const EncryptedFingerprintRecord& record) {
    const auto keys = account.lock();
    if (const auto manager = fingerprints.lock(); const auto* known = manager->find(record))
        return *known;
    auto info = TRY(open(*keys, teams, record));
    fingerprints.lock()->store(record, info);
    return info;
}

Result<std::vector<FingerprintInfo>, Text> fingerprint_list_all(FingerprintManagerState& fingerprints) {
    return fingerprints.lock()->list();
}

Result<std::optional<FingerprintInfo>, Text> fingerprint_get(FingerprintManagerState& fingerprints,
                                                             const Text& hostname, std::uint16_t port,
                                                             const OptionalText& team_id) {
    const auto manager = fingerprints.lock();
    const auto* found = manager->find(hostname, port, team_id);
    return found ? std::optional(*found) : std::nullopt;
}

Result<bool, Text> fingerprint_remove(FingerprintManagerState& fingerprints, const Text& id) {
    return fingerprints.lock()->remove(id);
}

Result<void, Text> fingerprint_clear_all(FingerprintManagerState& fingerprints) {
    fingerprints.lock()->clear();
    return {};
}

Result<EncryptedFingerprintRecord, Refusal> fingerprint_encrypt(FingerprintManagerState& fingerprints,
                                                                KeyManagerState& account,
                                                                TeamKeyManagerState& teams,
                                                                const FingerprintEncryptInput& input) {
    const auto keys = account.lock();
    TRY(keys->require_user(input.expectedUserId));
    json::Object others;
    if (const auto manager = fingerprints.lock(); const auto* known = manager->find(input.id.value_or("")))
        others = known->others;
    return encrypt_fingerprint(*keys, *teams.lock(), input, std::move(others));
}

Result<const crypto::SecureBytes*, VaultError> team_key(const TeamKeyManager& teams, const Text& team_id) {
    if (const auto* tek = teams.get_tek(team_id))
        return tek;
    return Fail(VaultError::Crypto("Team key not loaded: " + team_id));
}

Result<Text, Refusal> fingerprint_hostname_hash(KeyManagerState& account, TeamKeyManagerState& teams,
                                                const Text& hostname, std::uint16_t port,
                                                const OptionalText& team_id, const Text& expected_user_id) {
    const auto keys = account.lock();
    TRY(keys->require_user(expected_user_id));
    if (!team_id)
        return lookup_hash(keys->session()->dek, hostname, port);
    const auto team_keys = teams.lock();
    return lookup_hash(*TRY(team_key(*team_keys, *team_id)), hostname, port);
}

// Gives the host name hash that a team's record needs when its content key is wrapped anew under the team's
// current key, since the hash is made with that key too.
Result<Text, Refusal> fingerprint_team_write_hostname_hash(KeyManagerState& account,
                                                           TeamKeyManagerState& teams, const Text& team_id,
                                                           const Text& encrypted_cek, const Text& cek_nonce,
                                                           const Text& encrypted_payload,
                                                           const Text& payload_nonce, const Text& payload_aad,
                                                           const Text& expected_user_id) {
    const auto keys = account.lock();
    TRY(keys->require_user(expected_user_id));
    if (!teams::aad_binds_team(payload_aad, team_id))
        return Fail(VaultError::Crypto("Entry metadata is not bound to this team"));
    auto parts = vault::decode_fields(encrypted_cek, cek_nonce, encrypted_payload, payload_nonce);
    if (!parts)
        return Fail(VaultError::InvalidPayload(parts.error().text));
    const auto team_keys = teams.lock();
    const auto* tek = TRY(team_key(*team_keys, team_id));
    const auto payload = team_keys->decrypt_for_team(team_id, std::move(*parts), payload_aad);
    if (!payload)
        return Fail(VaultError::DecryptionFailed(payload.error().display()));
    const auto known_host = TRY(parse_fingerprint_payload(as_text(*payload)));
    return lookup_hash(*tek, known_host.hostname, known_host.port);
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("fingerprint_load", fingerprint_load);
    commands.add("fingerprint_list_all", fingerprint_list_all);
    commands.add("fingerprint_get", fingerprint_get);
    commands.add("fingerprint_remove", fingerprint_remove);
    commands.add("fingerprint_clear_all", fingerprint_clear_all);
    commands.add("fingerprint_encrypt", fingerprint_encrypt);
    commands.add("fingerprint_hostname_hash", fingerprint_hostname_hash);
    commands.add("fingerprint_team_write_hostname_hash", fingerprint_team_write_hostname_hash);
}

} // namespace velith::fingerprints
