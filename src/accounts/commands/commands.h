/*
 * Declares the functions that fill the table of commands, each of which adds to the
 * shell::Commands it is given.
 */
#pragma once

#include "shell/commands.h"

namespace velith::accounts {

// The one function a caller needs. It calls each group function below once, so calling one of
// those as well would add its commands twice.
void register_commands(shell::Commands& commands);

// The groups of commands that it registers.
void register_account_commands(shell::Commands& commands);
void register_account_key_commands(shell::Commands& commands);
void register_auto_unlock_commands(shell::Commands& commands);
void register_encryption_setup_commands(shell::Commands& commands);
void register_export_key_login_commands(shell::Commands& commands);
void register_key_session_commands(shell::Commands& commands);
void register_local_vault_commands(shell::Commands& commands);
void register_offline_session_commands(shell::Commands& commands);
void register_pending_export_key_commands(shell::Commands& commands);
void register_recovery_commands(shell::Commands& commands);
void register_vault_entry_commands(shell::Commands& commands);

} // namespace velith::accounts
