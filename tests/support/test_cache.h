/*
 * Opens a cache database in a temporary folder and prepares its connection before a test can use
 * it.
 */
#pragma once

#include "cache/connection/connection.h"
#include "cache/schema/write_guards.h"
#include "support/keys.h"
#include "support/temporary_folder.h"

#include <stdexcept>

namespace velith::support {

// An empty cache with the keys of its device.
struct TestCache {
    TestCache() {
        if (auto prepared = cache::prepare_cache_connection(database); !prepared)
            throw std::runtime_error(prepared.error().display());
    }

    // The order counts: the database needs the folder and the keys, and is closed before the
    // folder is removed.
    TemporaryFolder folder;
    cache::encryption::CachedDeviceKeys keys =
        cache::encryption::derive_device_keys(test::counting_key().as_array());
    cache::Database database = cache::open_with_key(folder / "cache.db", keys.cache_key).value();
};

} // namespace velith::support
