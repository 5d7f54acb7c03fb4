#pragma once

#include "cache/connection/database.h"

#include <filesystem>
#include <optional>
#include <string>

// The rows of all accounts on this device lie side by side in one cache. When one account leaves, the others'
// stay.
namespace velith::cache {

// Removes every row of the account, or none.
Result<void, CacheError> purge_account_in_conn(Database& database, const std::string& user_id);

// Copies of the cache that were set aside may still have rows of a removed account. This notes beside each
// copy that they mustn't be carried back into the cache. A failure is only logged.
void forget_in_files_set_aside(const std::filesystem::path& file, const std::string& user_id);

// What may be deleted when the data of one account is to be wiped, or all data when no account is named.
enum class WipeScope : std::uint8_t {
    everything, // nobody else needs the cache
    account,    // only the rows of the named one
    nothing,
};

// rows_set_aside: a copy of the cache that was set aside still has rows that the cache lacks.
Result<WipeScope, CacheError> wipe_scope(Database& database, const std::optional<std::string>& user_id,
                                         bool rows_set_aside);

} // namespace velith::cache
