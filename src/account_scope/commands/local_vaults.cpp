/*
 * Registers the commands that create and unlock a vault of this device; each handler moves its
 * input into LocalVaults and returns the answer unchanged.
 */
#include "account_scope/commands/commands.h"
#include "account_scope/local_vaults/local_vaults.h"

namespace velith::account_scope {

void register_local_vault_commands(shell::Commands& commands) {
    commands.add("km_local_vault_create", [](LocalVaults& vaults, LocalVaultCreateInput input) {
        return vaults.create(std::move(input));
    });
    commands.add("km_local_vault_unlock", [](LocalVaults& vaults, LocalVaultUnlockInput input) {
        return vaults.unlock(std::move(input));
    });
}

} // namespace velith::account_scope
