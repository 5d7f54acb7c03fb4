/*
 * Turns a sealed fingerprint record into its readable form. Both decrypt functions build a vault
 * around the right key and pass it to `open`, which copies the sealed fields into the general
 * envelope, decrypts them and parses the text. The payload is read twice: forgivingly into the
 * struct, then as plain JSON, so that what the struct couldn't take over ends up in `others` and
 * can be sealed again later.
 */
#include "fingerprints/opening.h"

#include "utils/json_forgiving.h"
#include "utils/log.h"

namespace velith::fingerprints {

// Fails for a payload with more values than a tree may have. `read` only passed over what it didn't
// understand.
static Result<json::Object, std::string> not_understood(std::string_view payload,
                                                        const DecryptedFingerprintPayload& read) {
    auto tree = TRY(json::parse(payload));
    // A reference into `tree`, so the erasing below changes the tree itself. The dereference
    // relies on the forgiving read having succeeded on the same payload.
    auto& members = *tree.object();
    // Writing the struct back shows what the read really took over: a member whose given value
    // differs from the written one stays in the result.
    const auto understood = TRY(json::parse(json::to_text(read)));
    boost::mp11::mp_for_each<json::MembersOf<DecryptedFingerprintPayload>>([&](auto member) {
        const auto* given = members.find(member.name);
        const auto* known = understood.find(member.name);
        // A null is dropped too. Names that the struct doesn't have are not visited here and
        // therefore stay.
        if (given && (given->is_null() || (known && *known == *given)))
            members.erase(member.name);
    });
    return std::move(members);
}

template <class Vault>
static Result<FingerprintInfo, VaultError>
open(std::string_view caller, const EncryptedFingerprintRecord& record, const Vault& vault) {
    // Filled by position, so the order must follow EncryptedRecord. Two swapped strings would
    // still compile.
    const vault::EncryptedRecord envelope{
        record.id,           record.encryptedCek, record.cekNonce, record.encryptedPayload,
        record.payloadNonce, record.payloadAad,   record.teamId,   std::nullopt};
    const auto payload = TRY(vault::open_record(caller, vault::RecordKind::fingerprint, envelope, vault));
    return FingerprintInfo{{record.id, record.teamId}, TRY(parse_fingerprint_payload(as_text(payload)))};
}

Result<FingerprintInfo, VaultError> decrypt_fingerprint_record(const EncryptedFingerprintRecord& record,
                                                               const crypto::SecureBytes& dek) {
    constexpr std::string_view me = "[FingerprintManager] decrypt_fingerprint_record";
    log::debug("{}: Decrypting record {}", me, record.id);
    return open(me, record, vault::PersonalVault{dek, {}});
}

Result<FingerprintInfo, VaultError> decrypt_team_fingerprint_record(const EncryptedFingerprintRecord& record,
                                                                    const teams::TeamKeyManager& team_keys,
                                                                    const std::string& team_id) {
    constexpr std::string_view me = "[FingerprintManager] decrypt_team_fingerprint_record";
    log::debug("{}: Decrypting record {} (team: {})", me, record.id, team_id);
    return open(me, record, vault::TeamVault{team_keys.get_tek(team_id), team_id});
}

Result<DecryptedFingerprintPayload, VaultError> parse_fingerprint_payload(std::string_view payload) {
    auto parsed = json::read_forgiving<DecryptedFingerprintPayload>(payload);
    // Runs only after a successful read. Otherwise it carries that read's error, so one check
    // covers both failures.
    auto others = parsed ? not_understood(payload, *parsed) : Fail(parsed.error());
    if (!others)
        return Fail(VaultError::InvalidPayload("Invalid JSON payload: " + others.error()));
    parsed->others = std::move(*others);
    return std::move(*parsed);
}

} // namespace velith::fingerprints
