#include "cache/connection/checkpoint.h"

#include "utils/log.h"
#include "utils/tasks.h"

namespace velith::cache {

void checkpoint(Database& database) {
    const auto is_blocked = database.row<bool>("PRAGMA wal_checkpoint(TRUNCATE)");
    if (!is_blocked || *is_blocked == true)
        log::warn("[CacheConnection] Failed to empty the write-ahead log: {}",
                  is_blocked ? "another program is using the database" : is_blocked.error().text);
}

void checkpoint_at_exit(CacheSlot& slot) {
    const auto work = [&slot] {
        return with_cache(slot, [](Database& database) -> Result<void, CacheError> {
            checkpoint(database);
            return {};
        });
    };
    // The wait has a limit, since whoever holds the connection may be waiting for the keyring.
    tasks::result_of(work, {}, std::chrono::steady_clock::now() + std::chrono::seconds(10));
}

} // namespace velith::cache
