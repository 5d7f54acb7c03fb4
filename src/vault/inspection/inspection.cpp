#include "vault/inspection/inspection.h"

#include "crypto/workspace_binding.h"
#include "error/app_error.h"
#include "fingerprints/opening.h"
#include "folders/opening.h"
#include "hosts/opening.h"
#include "utils/log.h"
#include "vault/entries/opening.h"

#include <fmt/core.h>

namespace velith::vault {

namespace {

constexpr std::string_view not_shown = "Kept, but not shown here";

struct ParkedCiphertext {
    std::string encryptedCek;
    std::string cekNonce;
    std::string encryptedPayload;
    std::string payloadNonce;
    std::string payloadAad;
    std::optional<std::string> teamId;
};
BOOST_DESCRIBE_STRUCT(ParkedCiphertext, (),
                      (encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad, teamId))

Result<ParkedCiphertext, Refusal> parse_parked_ciphertext(std::string_view payload) {
    constexpr std::string_view me = "[ParkedInspect] parse_parked_ciphertext";
    const auto value = json::parse(payload);
    if (!value)
        log::warn("{}: Stored payload is not JSON: {}", me, value.error());
    else if (!value->object())
        log::warn("{}: Stored payload is not an object", me);
    if (!value || !value->object())
        return Fail("This kept copy is damaged and cannot be read.");
    auto parked = json::read<ParkedCiphertext>(payload);
    if (!parked) {
        log::warn("{}: No usable ciphertext in stored payload: {}", me, parked.error());
        return Fail("This kept copy contains no encrypted entry to show.");
    }
    return std::move(*parked);
}

// One record, with the keys that may open it.
struct Reader {
    EncryptedRecord record;
    const key_manager::KeySession* session; // needed only for a personal record
    const teams::TeamKeyManager& teams;

    // Each kind of record has one function for the account's own and one for those of teams.
    template <class Own, class Team>
    auto open(const auto& entry, Own own, Team team) const {
        return record.teamId ? team(entry, teams, *record.teamId)
                             : own(entry, session->dek, session->user_id);
    }
};

void withhold(WithheldFields& fields, std::string_view label, const auto& text) {
    if (text && !text->empty())
        fields.push_back({std::string(label), std::string(not_shown), std::nullopt});
}

Result<InspectedPayload, Refusal> inspect_host(const Reader& reader) {
    const auto host =
        TRY(reader.open(reader.record, hosts::decrypt_host_entry, hosts::decrypt_team_host_entry));
    InspectedHost inspected{host.to_metadata(reader.record.id), {}};
    if (const auto& length = inspected.metadata.passwordLength; length && *length > 0)
        inspected.withheld.push_back({"Password", "not shown here", length});
    withhold(inspected.withheld, "Notes", host.notes);
    return ParkedHost{std::move(inspected)};
}

Result<InspectedPayload, Refusal> inspect_folder(const Reader& reader) {
    const auto folder =
        TRY(reader.open(reader.record, folders::decrypt_folder_entry, folders::decrypt_team_folder_entry));
    return ParkedFolder{{folder.to_metadata(reader.record.id), {}}};
}

template <RecordKind kind>
Result<InspectedPayload, Refusal> inspect_entry(const Reader& reader) {
    const auto& team_id = reader.record.teamId;
    const auto entry =
        TRY(team_id ? decrypt_entry(kind, reader.record, TeamVault{reader.teams.get_tek(*team_id), *team_id})
                    : decrypt_entry(kind, reader.record,
                                    PersonalVault{reader.session->dek, reader.session->user_id}));
    InspectedEntry inspected{build_entry_metadata(reader.record.id, entry), {}};
    if (const auto* identity = std::get_if<Identity>(&entry)) {
        withhold(inspected.withheld, "Password", identity->password);
        withhold(inspected.withheld, "Notes", identity->notes);
    } else {
        const auto& key = std::get<SshKey>(entry);
        withhold(inspected.withheld, "Private key", key.private_key);
        withhold(inspected.withheld, "Passphrase", key.passphrase);
        withhold(inspected.withheld, "Certificate", key.certificate);
    }
    return ParkedEntry{std::move(inspected)};
}

Result<InspectedPayload, Refusal> inspect_fingerprint(const Reader& reader) {
    const auto& [id, cek, cek_nonce, payload, payload_nonce, aad, team_id, _] = reader.record;
    const fingerprints::EncryptedFingerprintRecord record{.id = id,
                                                          .teamId = team_id,
                                                          .encryptedCek = cek,
                                                          .cekNonce = cek_nonce,
                                                          .encryptedPayload = payload,
                                                          .payloadNonce = payload_nonce,
                                                          .payloadAad = aad};
    const auto own = [](const auto& entry, const auto& dek, const auto&) {
        return fingerprints::decrypt_fingerprint_record(entry, dek);
    };
    auto info = reader.open(record, own, fingerprints::decrypt_team_fingerprint_record);
    if (!info) {
        log::error("[ParkedInspect] inspect_fingerprint: Could not read parked fingerprint: {}",
                   info.error().display());
        return Fail(VaultError::Crypto(info.error().display()));
    }
    return ParkedFingerprint{{std::move(*info), {}}};
}

using Inspect = Result<InspectedPayload, Refusal> (*)(const Reader&);

Inspect inspection_of(std::string_view entity_type) {
    constexpr std::pair<std::string_view, Inspect> kinds[] = {
        {"host", inspect_host},
        {"folder", inspect_folder},
        {"vault_key", inspect_entry<RecordKind::ssh_key>},
        {"identity", inspect_entry<RecordKind::identity>},
        {"fingerprint", inspect_fingerprint},
    };
    for (const auto& [type, inspect] : kinds)
        if (type == entity_type)
            return inspect;
    return nullptr;
}

} // namespace

Result<InspectedPayload, Refusal>
inspect_parked_payload(const ParkedRecord& parked, const std::optional<key_manager::KeySession>& session,
                       const teams::TeamKeyManager& teams) {
    constexpr std::string_view me = "[ParkedInspect] inspect_parked_payload";
    const auto inspect = inspection_of(parked.entity_type);
    if (!inspect)
        return Fail(fmt::format("There is no parked copy to read for entry type '{}'.", parked.entity_type));
    auto text = TRY(parse_parked_ciphertext(parked.payload));

    const auto is_given = [](const std::optional<std::string>& id) { return id && !id->empty(); };
    auto team_id = is_given(text.teamId) ? text.teamId : parked.team_id;
    if (!is_given(team_id))
        team_id.reset();
    if (team_id && !teams.get_tek(*team_id)) {
        log::warn("{}: Team key for {} is not loaded", me, *team_id);
        return Fail(
            fmt::format("The key for team '{}' is not loaded, so this copy cannot be read.", *team_id));
    }
    if (!team_id && !session) {
        log::warn("{}: No DEK — vault is locked", me);
        return Fail(AppError::NotLoggedIn());
    }

    // The copy doesn't tell its workspace, so the one in its associated data counts.
    auto workspace = crypto::sealed_personal_workspace_id(text.payloadAad).value_or(std::nullopt);
    if (!workspace && session)
        workspace = session->user_id;
    return inspect({{parked.entity_id, std::move(text.encryptedCek), std::move(text.cekNonce),
                     std::move(text.encryptedPayload), std::move(text.payloadNonce),
                     std::move(text.payloadAad), std::move(team_id), std::move(workspace)},
                    session ? &*session : nullptr,
                    teams});
}

} // namespace velith::vault
