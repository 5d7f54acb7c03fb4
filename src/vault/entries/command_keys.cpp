#include "vault/entries/command_keys.h"

#include "utils/log.h"

#include <fmt/core.h>

namespace velith::vault {

Result<KeyContext, Refusal> CommandKeys::team(std::string_view team_id) const {
    const auto found = team_keys.find(team_id);
    if (found == team_keys.end())
        return Fail(fmt::format("Team key not loaded: {}", team_id));
    return KeyContext{found->second.as_array(), std::nullopt, found->first};
}

Result<CommandKeys, Refusal> command_keys(key_manager::KeyManagerState& account,
                                          teams::TeamKeyManagerState& teams,
                                          const std::string& expected_user_id,
                                          std::span<const std::string> team_ids, std::string_view command) {
    const auto manager = account.lock();
    TRY(manager->require_user(expected_user_id));
    TRY(crypto::checked_key(manager->session()->dek));
    CommandKeys keys{expected_user_id, manager->session()->dek, {}};

    const auto loaded = teams.lock();
    for (const auto& team_id : team_ids) {
        const auto* tek = loaded->get_tek(team_id);
        if (!tek) {
            log::error("[VaultManager] {}: Team key not loaded: {}", command, team_id);
            return Fail("Team key not loaded: " + team_id);
        }
        if (!crypto::checked_key(*tek))
            return Fail("Invalid TEK length");
        keys.team_keys.insert_or_assign(team_id, *tek);
    }
    return keys;
}

Result<std::string_view, Refusal> team_aad_kind(const std::optional<std::string>& entry_type) {
    constexpr std::pair<std::string_view, std::string_view> kinds[] = {
        {"ssh-key", "ssh-key"}, {"identity", "identity"}, {"ssh-host", "unknown"}};
    for (const auto& [type, kind] : kinds)
        if (entry_type == type)
            return kind;
    return Fail("A team entry is moved only with its kind");
}

Refusal undecoded(const FieldError& error, std::string_view command) {
    if (!error.base64)
        return error.text;
    log::error("[VaultManager] {}: Failed to decode {}: {}", command, error.field, error.base64->display());
    return *error.base64;
}

Result<OpenedPayload, Refusal> decrypt_with_key_context(SealedParts parts, std::string_view aad,
                                                        const KeyContext& context, std::string_view command) {
    if (!context.entry_id)
        log::debug("[VaultManager] {}: Using TEK for team {}", command, context.team_id);
    auto key = open_content_key(std::move(parts.cek), context);
    if (!key) {
        log::error("[VaultManager] {}: Failed to unwrap CEK with {}: {}", command, context.name(),
                   key.error().display());
        return Fail(key.error());
    }
    auto text = open_payload(parts, key->key, aad);
    if (!text) {
        log::error("[VaultManager] {}: Failed to decrypt payload: {}", command, text.error().display());
        return Fail(text.error());
    }
    return OpenedPayload{std::move(*key), std::move(*text)};
}

Result<SealedFields, Refusal> encrypt_with_key_context(ByteView payload, std::string aad,
                                                       const KeyContext& context, std::string_view command) {
    if (!context.entry_id)
        log::debug("[VaultManager] {}: Re-encrypting with TEK for team {}", command, context.team_id);
    const auto key = new_content_key(context);
    if (!key) {
        log::error("[VaultManager] {}: Failed to wrap CEK with {}: {}", command, context.name(),
                   key.error().display());
        return Fail(key.error());
    }
    auto sealed = seal_record(payload, std::move(aad), *key);
    if (!sealed) {
        log::error("[VaultManager] {}: Failed to encrypt payload: {}", command, sealed.error().display());
        return Fail(sealed.error());
    }
    return std::move(*sealed);
}

} // namespace velith::vault
