#pragma once

#include "cache/connection/connection.h"

#include <filesystem>

namespace velith::cache {

// Opens the device's cache, after mending what a start that was killed may have left behind. A file of
// another key is set aside, an outdated one is rebuilt, and rows that are still in files set aside are
// carried over. The caller holds the CacheOpenLock.
Result<OpenCache, CacheError> open_device_scoped(const std::filesystem::path& file, const CacheKey& key);

// Whether a database that was set aside doesn't open with this key. Its own key may lie in another keyring,
// and it may be the only copy of a vault.
bool holds_database_of_another_key(const std::filesystem::path& file, const CacheKey& key);

} // namespace velith::cache
