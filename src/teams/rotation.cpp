/*
 * Makes a new key for a team and seals anew what hung on the old one: the keys of the records, the
 * team's payload and a blob for each member. rotate first ties the chain to the loaded key, then
 * builds all results in local variables, and hands the new key to TeamKeyManager as its last step.
 * Until then the manager still works with the old key, which the helpers need to open the entries.
 */
#include "teams/rotation.h"

#include "crypto/decode_exact.h"
#include "fingerprints/lookup_hash.h"
#include "fingerprints/opening.h"
#include "team_keys/chain_encoding.h"
#include "teams/loaded_key.h"
#include "teams/team_payload.h"
#include "utils/log.h"
#include "utils/map_error.h"

#include <algorithm>
#include <set>

namespace velith::teams {

namespace {

// Opens the payload with the team's loaded key, which is still the old one, and hashes the host
// and port found in it under the new key. The three optional fields are dereferenced unchecked, so
// the caller has to make sure that they are there.
Result<std::string, std::string> lookup_hash_of(const TeamKeyManager& teams, const std::string& team_id,
                                                const crypto::SecureBytes& new_tek,
                                                const RotateTeamTekEntryInput& entry) {
    auto parts = vault::decode_fields(entry.encryptedCek, entry.cekNonce, *entry.encryptedPayload,
                                      *entry.payloadNonce);
    if (!parts)
        return Fail(parts.error().text);
    const auto payload = TRY(map_error(teams.decrypt_for_team(team_id, std::move(*parts), *entry.payloadAad),
                                       &CryptoError::display));
    const auto host =
        TRY(map_error(fingerprints::parse_fingerprint_payload(as_text(payload)), &VaultError::display));
    return fingerprints::lookup_hash(new_tek, host.hostname, host.port);
}

// An entry of another kind has no hash. A fingerprint sent without its payload is a faulty request
// and ends the rotation, while one whose payload can't be opened or parsed is only logged and goes
// without a new hash.
Result<std::optional<std::string>, Refusal> rotated_fingerprint_hash(const TeamKeyManager& teams,
                                                                     const std::string& team_id,
                                                                     const crypto::SecureBytes& new_tek,
                                                                     const RotateTeamTekEntryInput& entry) {
    if (entry.kind != "fingerprint")
        return std::nullopt;
    if (!entry.encryptedPayload || !entry.payloadNonce || !entry.payloadAad) {
        log::error("[Teams] tm_rotate_team_tek: Fingerprint {} came without its payload", entry.id);
        return Fail(fmt::format("Fingerprint {} needs its payload to be re-keyed", entry.id));
    }
    auto hash = lookup_hash_of(teams, team_id, new_tek, entry);
    if (hash)
        return std::move(*hash);
    log::warn("[Teams] tm_rotate_team_tek: Fingerprint {} of team {} keeps its lookup value: {}", entry.id,
              team_id, hash.error());
    return std::nullopt;
}

// A malformed text gives an empty result, which no key opens.
crypto::CekWrapResult decode_wrap(const RotateTeamTekEntryInput& entry) {
    // Each half falls back by itself, so every entry gives exactly one wrap. rotate_entries pairs
    // wraps and entries by index and would mix them up if one were left out.
    return {base64::decode(entry.encryptedCek).value_or(Bytes()),
            crypto::decode_exact<crypto::Nonce>(entry.cekNonce).value_or(crypto::Nonce())};
}

// An entry that can't be read stays as it is. If it made the rotation fail, a member could write such an
// entry, and the team would keep its old key even after that member is removed.
Result<std::vector<RotatedEntry>, Refusal> rotate_entries(const TeamKeyManager& teams,
                                                          const RotateTeamTekInput& input,
                                                          const crypto::SecureBytes& new_tek) {
    std::vector<crypto::CekWrapResult> wraps;
    std::ranges::transform(input.entries, std::back_inserter(wraps), decode_wrap);
    std::vector<RotatedEntry> rotated;
    rotated.reserve(wraps.size());
    // The hashes given out so far. If two entries both name example.com with port 22, the first
    // gets the hash and the second gets none.
    std::set<std::string> hashes;
    for (const auto& wrap : TRY(teams.rewrap_ceks(input.teamId, wraps, new_tek.as_array()))) {
        // The results so far give the index of the current entry: in the third pass rotated holds
        // two, so entries[2] is read. Each pass must therefore add exactly one.
        const auto& entry = input.entries[rotated.size()];
        auto hash = TRY(rotated_fingerprint_hash(teams, input.teamId, new_tek, entry));
        // A member can write a second entry for a server, under another lookup value. It keeps that one: no
        // two entries of a team can have the same.
        if (hash && !hashes.insert(*hash).second)
            hash.reset();
        // A wrap that couldn't be opened is empty here, and the entry's own texts go back, still
        // sealed under the old key.
        rotated.push_back({entry.kind, entry.id, wrap ? base64::encode(wrap->sealed) : entry.encryptedCek,
                           wrap ? base64::encode(wrap->nonce) : entry.cekNonce, std::move(hash)});
    }
    return rotated;
}

} // namespace

Result<RotateTeamTekResult, Refusal> rotate(TeamKeyManager& teams, const VerifiedChain& chain,
                                            const LinkSigner& signer, crypto::KeyView dek,
                                            const RotateTeamTekInput& input) {
    const auto& team_id = input.teamId;
    // Comes before all else, since the new link is built on this chain and must continue the one
    // that the loaded key belongs to.
    const auto* loaded = TRY(require_chain_of_loaded_key(teams, chain));
    const auto payload =
        TRY(read_team_payload(input.encryptedPayload, input.payloadNonce, loaded->tek.as_array(), team_id));

    auto new_tek = generate_tek();
    const auto tek = new_tek.as_array();
    auto entries = TRY(rotate_entries(teams, input, new_tek));
    // The opened text is sealed again as a whole and not rebuilt from the name, so JSON members
    // unknown to this version survive the rotation.
    const auto resealed = TRY(seal_team_payload(payload.text, tek, team_id));
    auto link = TRY(rotation_link(chain, signer, tek));
    // Ties the new key to its team, link and version. The members' blobs, the account's own copy
    // and the installed key all take the link's hash from here.
    const crypto::TekBinding binding{team_id, link_hash(team_id, link), link.tekVersion};
    const crypto::OwnAgreementKey own{input.inviterEncryptedPrivateKey, input.inviterPrivateKeyNonce, dek};
    std::vector<RotatedMember> members;
    // Unlike an unreadable entry, a member whose blob can't be made ends the rotation: passed
    // over, they would be left without the new key.
    for (const auto& member : input.members) {
        const auto blob = TRY(crypto::create_invite_blob(tek, own, member.x25519PublicKey,
                                                         {binding, signer.user_id, member.userId}));
        members.push_back({member.userId, blob.inviteBlob, blob.inviteBlobNonce});
    }
    // loaded points to the manager's entry for the old key, so first_use is read from it before
    // the new key is installed.
    const auto own_wrap = TRY(crypto::encrypt_tek_with_dek_as(dek, tek, binding, loaded->first_use));

    teams.install_rotated_tek(team_id, std::move(new_tek), binding.link);
    return RotateTeamTekResult{binding.tek_version, std::move(link),           own_wrap.encryptedTek,
                               own_wrap.tekNonce,   resealed.encryptedPayload, resealed.payloadNonce,
                               std::move(entries),  std::move(members)};
}

} // namespace velith::teams
