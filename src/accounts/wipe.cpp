/*
 * Decides how much of the local cache may go when an account is wiped, and carries it out. The
 * cache is opened first so that its rows can be read; then, under the locks, wipe_scope weighs
 * them together with what lies beside the database file. Its answer leads to purging one account,
 * to leaving everything as it is, or to closing the database and deleting its files.
 */
#include "accounts/wipe.h"

#include "cache/account_registry/account_rows.h"
#include "cache/files/open.h"
#include "cache/files/pending_note.h"
#include "cache/files/set_aside.h"
#include "cache/secure_state/device_state.h"
#include "cache/store/page_answer.h"

namespace velith::accounts {

using cache::Database;

Result<bool, std::string> cache_wipe_local_data(key_manager::KeyManagerState& keys,
                                                cache::DeviceCache& device,
                                                const std::optional<std::string>& user_id) {
    constexpr std::string_view command = "cache_wipe_local_data";
    if (TRY(cache::cache_init_device(device)) == cache::CacheStatus::degraded)
        return Fail(std::string(
            "The local cache could not be opened to check for other accounts; nothing was deleted"));

    const auto device_keys = get_device_keys(device.keys);
    if (!device_keys)
        return Fail(device_keys.error().user_message());
    // These locks keep everybody from signing in, opening the cache or using it until the files are gone.
    const auto manager = keys.lock();
    const auto opening = device.opening.lock();
    const auto open = device.slot.write();
    // The cache was opened before the locks were taken, so it may have been closed in between.
    if (!*open)
        return Fail(std::string("Cache not initialized; nothing was deleted"));
    const auto& connection = (*open)->connection;
    // A query on the open database can't see rows outside it, so wipe_scope is told of them
    // separately.
    const bool rows_set_aside =
        cache::holds_rows_to_carry(device.file()) ||
        cache::holds_database_of_another_key(device.file(), (*device_keys)->cache_key);
    const auto scope =
        TRY(cache::to_command_result(command, connection.with_connection([&](Database& database) {
            return cache::wipe_scope(database, user_id, rows_set_aside);
        })));

    switch (scope) {
    case cache::WipeScope::account:
        log::warn("[CacheCommands] {}: another account still has rows in the cache or set aside; removing "
                  "only the deleted account's",
                  command);
        // `*user_id` is read unchecked, so wipe_scope may answer `account` only when a user was
        // named. A failed purge returns here, before the files set aside are touched.
        TRY(cache::to_command_result(command, connection.with_connection([&](Database& database) {
            return cache::purge_account_in_conn(database, *user_id);
        })));
        cache::forget_in_files_set_aside(device.file(), *user_id);
        return false;
    case cache::WipeScope::nothing:
        log::warn(
            "[CacheCommands] {}: accounts still have rows in the cache and none was named; nothing removed",
            command);
        return false;
    case cache::WipeScope::everything: break;
    }
    // Closes the database before its files are deleted; `connection` refers into it and must not
    // be used from here on. If the deletion fails, the cache stays closed and the device state
    // isn't forgotten.
    open->reset();
    TRY(cache::to_command_result("cache_wipe_local_data: failed to delete cache files",
                                 cache::delete_database_files(device.file())));
    device.begins_anew = true;
    cache::forget_device_state();
    log::info("[CacheCommands] {}: local cache removed", command);
    return true;
}

} // namespace velith::accounts
