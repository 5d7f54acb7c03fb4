#pragma once

#include "cache/connection/connection.h"

#include <filesystem>

namespace velith::cache {

// Builds a cache of the current schema beside an outdated one, carries the device's own rows over and lets
// the two files change places. Whatever fails, the rows stay where the next start finds them.
Result<OpenCache, CacheError> rebuild_cache(Database outdated, const std::filesystem::path& file,
                                            const CacheKey& key);

} // namespace velith::cache
