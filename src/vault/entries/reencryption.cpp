#include "vault/entries/reencryption.h"

#include "crypto/binding.h"
#include "crypto/workspace_binding.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "vault/entries/command_keys.h"
#include "vault/entries/copied_payload.h"

namespace velith::vault {

namespace {

constexpr std::string_view command = "vm_reencrypt_entry";

using Team = std::optional<std::string>;

bool is_given(const std::optional<std::string>& id) {
    return id && !id->empty();
}

Team team_of(const std::optional<std::string>& id) {
    return is_given(id) ? id : std::nullopt;
}

Result<void, VaultError> check_source(const ReencryptEntryInput& input, const Team& source,
                                      std::string_view team_kind) {
    if (source)
        return verify_team_entry_aad_binding(input.payloadAad, input.sourceEntryId, *source, team_kind);
    // The entry's id needs no check here: its wrapped content key opens for no other id.
    return crypto::verify_personal_workspace_binding(input.payloadAad, input.sourceEntryId,
                                                     input.sourcePersonalWorkspaceId, input.expectedUserId);
}

std::string_view original_entry_type(std::string_view aad) {
    auto type = aad_field(aad, "type").value_or("");
    while (type.starts_with("type:"))
        type.remove_prefix(5);
    return type_word(type);
}

// A team's key or identity opens only if its associated data names its type, which that of a personal entry
// may lack.
std::string type_for_team(const ReencryptEntryInput& input, std::string_view payload) {
    const auto type = original_entry_type(input.payloadAad);
    if (type != "unknown")
        return std::string(type);
    const auto known = input.entryType
                           ? input.entryType
                           : json::text_member(json::parse(payload).value_or(json::Value()), "type");
    return known == "ssh-key" || known == "identity" ? *known : "unknown";
}

} // namespace

Result<SealedFields, Refusal> reencrypt_entry(const Keyrings& keyrings, const ReencryptEntryInput& input) {
    const auto source = team_of(input.sourceTeamId);
    const auto target = team_of(input.targetTeamId);
    log::info("[VaultManager] {}: Re-encrypting entry (source_team: {}, target_team: {})", command,
              log::shown(source), log::shown(target));
    std::vector<std::string> team_ids;
    for (const auto* team : {&source, &target})
        if (*team)
            team_ids.push_back(**team);
    const auto keys =
        TRY(command_keys(keyrings.account, keyrings.teams, input.expectedUserId, team_ids, command));

    const auto team_kind = source ? TRY(team_aad_kind(input.entryType)) : std::string_view();
    if (const auto checked = check_source(input, source, team_kind); !checked)
        return Fail(checked.error().display());
    if (target && is_given(input.targetPersonalWorkspaceId))
        return Fail("A team entry is not in a personal workspace");
    if (!target && !is_given(input.targetPersonalWorkspaceId))
        return Fail("A personal entry names its personal workspace");

    auto parts = TRY(decode_encryption_inputs(input, command));
    const auto source_context = source ? TRY(keys.team(*source)) : keys.personal(input.sourceEntryId);
    const auto opened =
        TRY(decrypt_with_key_context(std::move(parts), input.payloadAad, source_context, command));
    log::debug("[VaultManager] {}: Decrypted payload ({} bytes), now re-encrypting", command,
               opened.text.size());
    const auto adapted = TRY(adapt_payload(as_text(opened.text), input));
    const auto payload = adapted ? as_bytes(*adapted) : ByteView(opened.text);

    auto aad =
        target ? TRY(teams::team_entry_aad(*target, input.newEntryId, type_for_team(input, as_text(payload))))
               : TRY(personal_entry_aad(keys.user_id, input.newEntryId, original_entry_type(input.payloadAad),
                                        input.targetPersonalWorkspaceId));
    const auto target_context = target ? TRY(keys.team(*target)) : keys.personal(input.newEntryId);
    auto sealed = TRY(encrypt_with_key_context(payload, std::move(aad), target_context, command));
    log::info("[VaultManager] {}: Successfully re-encrypted entry (new_id: {})", command, input.newEntryId);
    return sealed;
}

} // namespace velith::vault
