/*
 * Builds a sealed record from the plain values of a host key. The values become JSON, the members
 * kept from an old payload are merged in, and the result is encrypted with the team's key if a
 * team is given, otherwise with the account's. The same key makes the lookup hash, and its version
 * goes on the record, so payload, hash and version must always change together.
 */
#include "fingerprints/sealing.h"

#include "error/vault_error.h"
#include "fingerprints/lookup_hash.h"
#include "key_manager/vault_entry.h"
#include "utils/id.h"

namespace velith::fingerprints {

namespace {

// A new key with no times gets `now` for both and a count of 1.
DecryptedFingerprintPayload payload_of(const FingerprintEncryptInput& input, std::int64_t now) {
    return {
        .hostname = input.hostname,
        .port = input.port,
        .fingerprint = input.fingerprint,
        .algorithm = input.algorithm,
        .hostName = input.hostName,
        .username = input.username,
        .hostKeyType = input.hostKeyType,
        .firstSeen = {input.firstSeen.value_or(now)},
        .lastSeen = {input.lastSeen.value_or(now)},
        .seenCount = {input.seenCount.value_or(1)},
        .hostEntryId = input.hostEntryId,
        .history = {input.history.value_or(json::Array())},
    };
}

// Where both have a member, the one in `others` wins: {"a":1,"b":2} with others {"b":3} gives
// {"a":1,"b":3}. With no others the text is returned unparsed.
Result<std::string, std::string> with_others(std::string payload, json::Object others) {
    if (others.empty())
        return payload;
    const auto known = TRY(json::parse(payload));
    for (const auto& [key, value] : *known.object())
        if (!others.find(key))
            others[key] = value;
    return json::write(std::move(others));
}

Result<vault::SealedFields, CryptoError> seal_for_team(const teams::TeamKeyManager& teams,
                                                       const std::string& team_id, const std::string& id,
                                                       std::string_view payload) {
    // The associated data is made from the team's and the record's id, which ties the sealed text
    // to both.
    return teams.encrypt_for_team(team_id, as_bytes(payload),
                                  TRY(teams::team_entry_aad(team_id, id, std::nullopt)));
}

} // namespace

Result<EncryptedFingerprintRecord, Refusal> encrypt_fingerprint(const key_manager::KeyManager& account,
                                                                const teams::TeamKeyManager& teams,
                                                                const FingerprintEncryptInput& input,
                                                                json::Object others, const Clock& clock) {
    const auto payload =
        TRY(with_others(json::to_text(payload_of(input, clock.utc_ms())), std::move(others)));
    // The id has to be settled before sealing, because both branches below pass it into the
    // encryption.
    EncryptedFingerprintRecord record{
        .id = id::or_generate(input.id), .teamId = input.teamId, .cekVersion = 1, .schemaVersion = 1};
    const auto fill = [&](vault::SealedFields sealed, const crypto::SecureBytes& key,
                          std::int32_t key_version) {
        record.hostnameHash = lookup_hash(key, input.hostname, input.port);
        record.encryptedCek = std::move(sealed.encryptedCek);
        record.cekNonce = std::move(sealed.cekNonce);
        record.encryptedPayload = std::move(sealed.encryptedPayload);
        record.payloadNonce = std::move(sealed.payloadNonce);
        record.payloadAad = std::move(sealed.payloadAad);
        record.dekVersion = static_cast<std::uint32_t>(key_version);
    };
    if (input.teamId) {
        auto sealed = seal_for_team(teams, *input.teamId, record.id, payload);
        if (!sealed)
            return Fail(VaultError::Crypto(sealed.error().display()));
        // Dereferenced without a check because sealing with this team's key has just succeeded.
        const auto* team = teams.find(*input.teamId);
        fill(std::move(*sealed), team->tek, team->version);
    } else {
        // This relies on the caller's check that an account is signed in. Without a session the
        // dereference is undefined.
        const auto& session = *account.session();
        record.userId = session.user_id;
        fill(TRY(key_manager::create_vault_entry_with(account, SecureString(payload), record.id, {})),
             session.dek, session.dek_version);
    }
    return record;
}

} // namespace velith::fingerprints
