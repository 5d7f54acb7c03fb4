#pragma once

#include "cache/connection/connection.h"

#include <filesystem>
#include <functional>

namespace velith::cache {

// Builds a cache of the current schema beside an outdated one, carries the device's own rows over and lets
// the two files change places. Whatever fails, the rows stay where the next start finds them.
Result<OpenCache, CacheError> rebuild_cache(Database outdated, const std::filesystem::path& file,
                                            const CacheKey& key);

// Makes the file `rebuild` with an empty cache, has it filled, and brings it to the disk. Nothing is left of
// a file that fails.
Result<void, CacheError> build_cache(const std::filesystem::path& rebuild, const CacheKey& key,
                                     const std::function<Result<void, CacheError>(Database&)>& fill);

// The cache's file gets the name `old`, and the rebuilt one its place.
Result<void, CacheError> exchange_files(const std::filesystem::path& file, const std::filesystem::path& old,
                                        const std::filesystem::path& rebuild);

} // namespace velith::cache
