/*
 * Gathers the back end's account commands into one table. register_commands adds a few directly
 * and passes the same table to one function for each group.
 */
#include "accounts/commands/commands.h"

#include "accounts/snapshot.h"
#include "accounts/wipe.h"
#include "settings/settings_sync.h"

namespace velith::accounts {

namespace {

// The lock keeps the account signed in until its settings are decrypted.
Result<SecureString, std::string> settings_decrypt(key_manager::KeyManagerState& keys,
                                                   const settings_sync::EncryptedSettingsRecord& record,
                                                   const std::string& expected_user_id) {
    const auto manager = keys.lock();
    // This check has to come first: the next line dereferences session() without testing it, and
    // takes the data key from whichever account is signed in.
    TRY(manager->require_user(expected_user_id));
    return settings_sync::settings_decrypt(record, manager->session()->dek, expected_user_id);
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("settings_decrypt", settings_decrypt);
    commands.add("cache_apply_full_sync_snapshot", apply_snapshot);
    commands.add("cache_wipe_local_data", cache_wipe_local_data);
    // A new group needs its declaration in commands.h and a call here. Without the call it still
    // compiles, but its commands are missing from the table.
    register_account_commands(commands);
    register_account_key_commands(commands);
    register_auto_unlock_commands(commands);
    register_encryption_setup_commands(commands);
    register_export_key_login_commands(commands);
    register_key_session_commands(commands);
    register_local_vault_commands(commands);
    register_offline_session_commands(commands);
    register_pending_export_key_commands(commands);
    register_recovery_commands(commands);
    register_vault_entry_commands(commands);
}

} // namespace velith::accounts
