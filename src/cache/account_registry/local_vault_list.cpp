/*
 * Separates vaults that exist only on this device from those whose account is known to a server.
 * The list leaves out each vault with a registry row, while drop_if_superseded deletes a vault,
 * but only after the given key has proved to fit it.
 */
#include "cache/account_registry/local_vault_list.h"

#include "cache/account_registry/registry.h"
#include "cache/connection/checkpoint.h"
#include "utils/log.h"

namespace velith::cache {

Result<std::vector<LocalVaultSummary>, CacheError> list_still_local(Database& database,
                                                                    const CachedDeviceKeys& keys) {
    auto vaults = TRY(local_vault::list_with_keys(database, keys));
    const auto registry = TRY(load_registry(database, keys));
    std::erase_if(vaults, [&](const auto& vault) { return registry.contains(vault.userId); });
    return vaults;
}

Result<bool, CacheError> drop_if_superseded(Database& database, const CachedDeviceKeys& keys,
                                            const std::string& user_id, crypto::KeyView dek) {
    if (!TRY(recorded_auth_origin(database, keys, user_id)))
        return false;
    const auto vault = TRY(local_vault::load(database, keys, user_id));
    if (!vault)
        return false;
    const auto& signing = vault->signing;
    // Deleting can't be undone, so the vault goes only if dek opens its sealed signing key. A
    // server account with another key leaves it in place.
    if (!crypto::sealed_signing_public_key(signing.encrypted_private_key, signing.private_key_nonce, dek)) {
        log::warn("[LocalVault] Keeping the local vault of {}: its server holds another key", user_id);
        return false;
    }
    const auto deleted = TRY(explain("Failed to delete the local vault: {}",
                                     database.execute("DELETE FROM local_vault WHERE userId = ?1", user_id)));
    checkpoint(database);
    return deleted > 0;
}

} // namespace velith::cache
