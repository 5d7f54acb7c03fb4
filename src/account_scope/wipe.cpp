/*
 * Removes cached data from this device, either one account's rows or the whole cache. The decision
 * and the deletion happen under the same three locks, so no account can add rows in between. True
 * means that the database files are gone; false means that the cache is still there, with or
 * without the named account's rows.
 */
#include "account_scope/wipe.h"

#include "cache/account_registry/account_rows.h"
#include "cache/files/pending_note.h"
#include "cache/files/set_aside.h"
#include "cache/store/page_answer.h"

namespace velith::account_scope {

using cache::Database;

Result<bool, std::string> cache_wipe_local_data(KeyManagerState& keys, cache::DeviceCache& device,
                                                const std::optional<std::string>& user_id) {
    constexpr std::string_view command = "cache_wipe_local_data";
    if (TRY(cache::cache_init_device(device)) == cache::CacheStatus::degraded)
        return Fail(std::string(
            "The local cache could not be opened to check for other accounts; nothing was deleted"));

    // Nobody signs in, opens the cache or uses it before the files are gone.
    const auto manager = keys.lock();
    // Locks are taken in the order key manager, opening, slot, and are released in reverse on
    // every return.
    const auto opening = device.opening.lock();
    const auto open = device.slot.write();
    if (!*open)
        return Fail(std::string("Cache not initialized; nothing was deleted"));
    const auto& connection = (*open)->connection;
    const bool rows_set_aside = cache::holds_rows_to_carry(device.file());
    const auto scope = TRY(cache::for_page(command, connection.with_connection([&](Database& database) {
        return cache::wipe_scope(database, user_id, rows_set_aside);
    })));

    // If A and B both have rows, naming A removes only A's, while naming nobody removes nothing.
    switch (scope) {
    case cache::WipeScope::account:
        log::warn("[CacheCommands] {}: another account still has rows in the cache or set aside; removing "
                  "only the deleted account's",
                  command);
        TRY(cache::for_page(command, connection.with_connection([&](Database& database) {
            return cache::purge_account_in_conn(database, *user_id);
        })));
        // This runs only after the purge has succeeded, so a failed purge leaves the files set
        // aside as they were.
        cache::forget_in_files_set_aside(device.file(), *user_id);
        return false;
    case cache::WipeScope::nothing:
        log::warn(
            "[CacheCommands] {}: accounts still have rows in the cache and none was named; nothing removed",
            command);
        return false;
    case cache::WipeScope::everything: break;
    }
    // Closes the connection before its files go. The reference taken from the slot above is
    // invalid from here on.
    open->reset();
    TRY(cache::for_page("cache_wipe_local_data: failed to delete cache files",
                        cache::delete_database_files(device.file())));
    log::info("[CacheCommands] {}: local cache removed", command);
    return true;
}

} // namespace velith::account_scope
