#pragma once

#include "cache/local_vault/local_vault.h"

// A local vault may have been upgraded to a server account. Its local row is then obsolete and is removed.
namespace velith::cache {

// The local vaults, the oldest first, without those that were upgraded to a server account.
Result<std::vector<LocalVaultSummary>, CacheError> list_still_local(Database& database,
                                                                    const CachedDeviceKeys& keys);

// Removes what is left of the vault once its account has signed in at a server, if the account's data key
// opens it: the server may have an account of the same id that isn't this vault. True when it removed the
// vault.
Result<bool, CacheError> drop_if_superseded(Database& database, const CachedDeviceKeys& keys,
                                            const std::string& user_id, crypto::KeyView dek);

} // namespace velith::cache
