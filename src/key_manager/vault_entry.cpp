/*
 * Seals one record under a content key of its own, which is made with the session's data key and
 * the entry's id. The payload is parsed only to learn its type and to log the form of an SSH key.
 * The type, the user, the entry and the workspace go into the additional data (AAD), to which the
 * sealed payload is bound.
 */
#include "key_manager/vault_entry.h"

#include "crypto/binding.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::key_manager {

// Logs the length and the line breaks of a private key, and nothing of its text.
static void log_key_form(std::string_view key) {
    log::debug("[KeyManager] km_create_vault_entry: SSH key detected - privateKey length: {}, has_newlines: "
               "{}, line_count: {}",
               key.size(), key.contains('\n'), text::count_lines(key));
}

Result<vault::SealedFields, Refusal>
create_vault_entry_with(const KeyManager& keys, const SecureString& payload_json, const std::string& entry_id,
                        const std::optional<std::string>& personal_workspace_id) {
    const auto* session = TRY(keys.require_session("[KeyManager] km_create_vault_entry"));
    log::debug("[KeyManager] km_create_vault_entry: Generating CEK");
    log::debug("[KeyManager] km_create_vault_entry: Wrapping CEK with DEK");
    const auto key = vault::new_content_key({session->dek.as_array(), entry_id});
    if (!key) {
        log::error("[KeyManager] km_create_vault_entry: Failed to wrap CEK: {}", key.error().display());
        return Fail(key.error());
    }

    log::debug("[KeyManager] km_create_vault_entry: Encrypting payload with CEK");
    // A payload that isn't JSON is sealed all the same.
    const auto payload = json::parse(payload_json.view()).value_or(json::Value());
    // Without a type, or without JSON, this is empty. It goes into the AAD, so opening the record
    // later takes the same type.
    const auto type = json::text_member(payload, "type").value_or("");
    // The member may be missing or not a text, so both are checked before it is read.
    if (const auto* private_key = payload.find("privateKey");
        type == "ssh-key" && private_key && private_key->text())
        log_key_form(private_key->text()->view());

    const auto aad = TRY(vault::personal_entry_aad(session->user_id, entry_id, type, personal_workspace_id));
    log::debug("[KeyManager] km_create_vault_entry: AAD: {}", aad);
    // The bytes are sealed as they came, not written anew from the parsed value, so spacing and
    // order of members are kept.
    auto sealed = vault::seal_record(as_bytes(payload_json.view()), aad, *key);
    if (!sealed) {
        log::error("[KeyManager] km_create_vault_entry: Failed to encrypt payload: {}",
                   sealed.error().display());
        return Fail(sealed.error());
    }
    log::info("[KeyManager] km_create_vault_entry: Successfully created vault entry: {}", entry_id);
    return std::move(*sealed);
}

} // namespace velith::key_manager
