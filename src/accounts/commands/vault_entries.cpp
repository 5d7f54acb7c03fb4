/*
 * Creates and signs vault entries with the keys of the open session. Both commands take the
 * KeyManagerState lock, confirm that the session belongs to the user named by the caller, and keep
 * the lock until the work is done, so the session can't change between the check and the use of
 * its keys. Creating is left to create_vault_entry_with, while signing reads the session's sealed
 * signing key and its data key directly.
 */
#include "accounts/commands/commands.h"
#include "crypto/signing.h"
#include "key_manager/vault_entry.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

Result<vault::SealedFields, Refusal>
km_create_vault_entry(key_manager::KeyManagerState& keys, const SecureString& payload_json,
                      const std::string& entry_id, const std::string& expected_user_id,
                      const std::optional<std::string>& personal_workspace_id) {
    log::info("[KeyManager] km_create_vault_entry: Creating vault entry: {}", entry_id);
    // Only the size is logged, since the payload is secret.
    log::debug("[KeyManager] km_create_vault_entry: Payload size: {} bytes", payload_json.size());
    const auto manager = keys.lock();
    TRY(manager->require_user(expected_user_id));
    return key_manager::create_vault_entry_with(*manager, payload_json, entry_id, personal_workspace_id);
}

// Signs the entry's fields as they are given, without checking them.
Result<std::string, Refusal> km_sign_entry(key_manager::KeyManagerState& keys, const std::string& entry_id,
                                           const std::string& user_id, const std::string& cek_version,
                                           const std::string& encrypted_cek, const std::string& cek_nonce,
                                           const std::string& encrypted_payload,
                                           const std::string& payload_nonce, const std::string& payload_aad) {
    log::debug("[KeyManager] km_sign_entry: Signing entry: {}", entry_id);
    const auto manager = keys.lock();
    // Asked first, so that a missing session is refused before any user is compared.
    TRY(manager->require_session());
    TRY(manager->require_user(user_id));
    // A reference into the session, so it may be used only while manager holds the lock.
    const auto& key = manager->session()->signing_key;
    if (!key)
        return Fail(key_manager::signing_key_not_loaded);
    // The signing key is sealed, so the data key goes along to open it. The eight fields are all
    // strings matched by position: swapping two would still compile, but would sign something
    // else.
    const auto signature = crypto::sign_entry(key->sealed, key->nonce, manager->session()->dek.as_array(),
                                              {entry_id, user_id, cek_version, encrypted_cek, cek_nonce,
                                               encrypted_payload, payload_nonce, payload_aad});
    if (!signature) {
        // The log gets the display text, the caller only the message meant for users.
        log::error("[KeyManager] km_sign_entry: Failed: {}", signature.error().display());
        return Fail(signature.error().user_message());
    }
    log::debug("[KeyManager] km_sign_entry: Entry signed successfully: {}", entry_id);
    return *signature;
}

} // namespace

void register_vault_entry_commands(shell::Commands& commands) {
    commands.add("km_create_vault_entry", km_create_vault_entry);
    commands.add("km_sign_entry", km_sign_entry);
}

} // namespace velith::accounts
