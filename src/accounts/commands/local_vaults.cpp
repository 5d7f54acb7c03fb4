/*
 * Offers the methods of LocalVaults as commands. Methods pass through an adapter that makes the
 * vaults object an ordinary first parameter, while the upgrade commands are free functions and are
 * added as they are.
 */
#include "accounts/local_vaults/local_vaults.h"

#include "accounts/commands/commands.h"
#include "accounts/local_vaults/upgrade.h"

#include <utility>

namespace velith::accounts {

namespace {

// The parameter types are deduced from the method, so one taking (const std::string&) becomes a
// callable taking (LocalVaults&, const std::string&). Const methods don't match this pattern.
template <class Return, class... Parameters>
auto command(Return (LocalVaults::*method)(Parameters...)) {
    return [method](LocalVaults& vaults, Parameters... arguments) {
        // Forwarding moves arguments that the method takes by value and passes references through
        // unchanged.
        return (vaults.*method)(std::forward<Parameters>(arguments)...);
    };
}

} // namespace

void register_local_vault_commands(shell::Commands& commands) {
    commands.add("km_local_vault_create", command(&LocalVaults::create));
    commands.add("km_local_vault_unlock", command(&LocalVaults::unlock));
    commands.add("km_local_vault_recover", command(&LocalVaults::recover));
    commands.add("km_local_vault_restore_session", command(&LocalVaults::restore_session));
    commands.add("km_local_vault_change_password", command(&LocalVaults::change_password));
    commands.add("km_local_vault_new_recovery_key", command(&LocalVaults::new_recovery_key));
    commands.add("km_local_vault_confirm_recovery", command(&LocalVaults::confirm_recovery));
    commands.add("km_local_vault_rename", command(&LocalVaults::rename));
    commands.add("km_local_vault_authorize_upgrade", km_local_vault_authorize_upgrade);
    commands.add("km_local_vault_server_matches", km_local_vault_server_matches);
    commands.add("km_local_vault_prepare_upgrade", km_local_vault_prepare_upgrade);
    commands.add("km_local_vault_finish_upgrade", km_local_vault_finish_upgrade);
}

} // namespace velith::accounts
