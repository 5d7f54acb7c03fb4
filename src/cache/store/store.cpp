/*
 * Has the cache set up on demand, and reports a degraded cache as a failure.
 */
#include "cache/store/store.h"

namespace velith::cache {

Result<void, std::string> ensure_cache(DeviceCache& device, const Wait& wait) {
    if (TRY(cache_init_device(device, wait)) == CacheStatus::degraded)
        return Fail(std::string("Cache unavailable"));
    return {};
}

} // namespace velith::cache
