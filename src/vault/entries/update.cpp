#include "vault/entries/update.h"

#include "crypto/binding.h"
#include "crypto/workspace_binding.h"
#include "utils/log.h"
#include "utils/text.h"
#include "vault/entries/command_keys.h"

#include <fmt/core.h>

namespace velith::vault {

namespace {

constexpr std::string_view command = "vm_update_entry";

Result<void, Refusal> told_in_full(Result<void, VaultError> checked) {
    if (!checked)
        return Fail(checked.error().display());
    return {};
}

Result<void, Refusal> verify_update_target(const UpdateEntryInput& input) {
    if (input.teamId)
        return told_in_full(verify_team_entry_aad_binding(input.payloadAad, input.entryId, *input.teamId,
                                                          TRY(team_aad_kind(input.entryType))));
    TRY(told_in_full(verify_aad_binding(input.payloadAad, input.entryId)));
    return told_in_full(crypto::verify_personal_workspace_binding(
        input.payloadAad, input.entryId, input.personalWorkspaceId, input.expectedUserId));
}

Result<json::Value, Refusal> parse(std::string_view text, std::string_view name) {
    auto value = json::parse(text);
    if (value)
        return std::move(*value);
    log::error("[VaultManager] {}: Failed to parse {}: {}", command, name, value.error());
    return Fail(fmt::format("Failed to parse {}: {}", name, value.error()));
}

Result<WipedString, Refusal> merge_json_updates(const crypto::SecureBytes& current,
                                                const SecureString& updates) {
    if (const auto checked = text::check_utf8(as_text(current)); !checked) {
        log::error("[VaultManager] {}: Invalid UTF-8 in payload: {}", command, checked.error());
        return Fail("Decrypted payload is not valid UTF-8");
    }
    auto payload = TRY(parse(as_text(current), "current payload"));
    auto changes = TRY(parse(updates.view(), "updates"));
    if (payload.object() && changes.object())
        for (auto& [key, value] : *changes.object())
            (*payload.object())[key] = std::move(value);
    payload.sort();
    return json::write_secret(payload);
}

} // namespace

Result<SealedFields, Refusal> update_entry(const Keyrings& keyrings, const UpdateEntryInput& input) {
    log::info("[VaultManager] {}: Updating entry {} (team: {})", command, input.entryId,
              log::shown(input.teamId));
    keyrings.vault.lock()->invalidate_entry(input.entryId);
    TRY(verify_update_target(input));
    auto parts = TRY(decode_encryption_inputs(input, command));

    std::vector<std::string> team_ids;
    if (input.teamId)
        team_ids.push_back(*input.teamId);
    const auto keys =
        TRY(command_keys(keyrings.account, keyrings.teams, input.expectedUserId, team_ids, command));
    const auto context = input.teamId ? TRY(keys.team(*input.teamId)) : keys.personal(input.entryId);
    const auto opened = TRY(decrypt_with_key_context(std::move(parts), input.payloadAad, context, command));
    const auto merged = TRY(merge_json_updates(opened.text, input.updatesJson));
    log::debug("[VaultManager] {}: Merged payload ({} bytes), now re-encrypting", command, merged.size());

    const bool keeps_key = !input.teamId && !input.rotateCek;
    auto sealed = keeps_key
                      ? TRY(seal_record(as_bytes(merged), input.payloadAad, opened.key))
                      : TRY(encrypt_with_key_context(as_bytes(merged), input.payloadAad, context, command));
    log::info("[VaultManager] {}: Successfully updated entry {}{}", command, input.entryId,
              keeps_key ? " (CEK kept)" : "");
    return sealed;
}

} // namespace velith::vault
