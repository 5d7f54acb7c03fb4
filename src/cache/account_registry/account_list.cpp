/*
 * Gathers the accounts of this device from three places: the stored local accounts, the registry
 * and the local vaults. An account found in several places is listed once, at the first of them,
 * with its registry row merged in. A last pass adds the counts and the sync mode to every entry.
 * The check for room builds the same list, so it counts accounts in the same way.
 */
#include "cache/account_registry/account_list.h"

#include "cache/local_vault/local_vault.h"
#include "cache/schema/device_rows.h"
#include "cache/secure_state/local_accounts.h"
#include "cache/store/metadata.h"

#include <algorithm>

namespace velith::cache {

namespace {

constexpr std::size_t capacity = 2;

Result<std::int64_t, CacheError> count(Database& database, std::string_view query,
                                       const std::string& user_id) {
    return TRY(explain("Failed to count pending changes: {}", database.row<std::int64_t>(query, user_id)))
        .value_or(0);
}

Result<std::optional<std::string>, CacheError> personal_sync_mode(Database& database,
                                                                  const std::string& user_id) {
    auto mode = TRY(explain("Failed to read the personal sync mode: {}",
                            read_metadata(database, "personal_sync_mode:" + user_id)));
    // A missing mode and an unknown word both end up as no mode, so callers only ever see the two
    // known words.
    if (mode != "synced" && mode != "device")
        return std::nullopt;
    return mode;
}

Result<bool, CacheError> has_remembered_session(Database& database, const std::string& user_id) {
    const auto found = TRY(explain(
        "Failed to look up a remembered session: {}",
        database.row<bool>("SELECT EXISTS(SELECT 1 FROM remembered_sessions WHERE userId = ?1)", user_id)));
    return found.value_or(false);
}

bool holds(const std::vector<AccountEntry>& entries, const std::string& user_id) {
    return std::ranges::find(entries, user_id, &AccountEntry::userId) != entries.end();
}

// Moves the texts out of the row, so a row can serve one entry only.
void take_registered(AccountEntry& entry, RegistryRow& row) {
    entry.profile = std::move(row.profile);
    entry.serverMode = std::move(row.server.serverMode);
    entry.authOrigin = std::move(row.server.authOrigin);
    entry.selfHostedUrl = std::move(row.server.selfHostedUrl);
    entry.updatedAt = row.updatedAt;
}

// Fills in what is found in the same way for every kind of account.
Result<void, CacheError> complete(AccountEntry& entry, Database& database,
                                  const std::optional<std::string>& active) {
    // Without an active account this is false for every entry, as an empty optional never equals
    // an ID.
    entry.isActive = active == entry.userId;
    entry.pendingChanges =
        TRY(count(database, "SELECT COUNT(*) FROM sync_queue WHERE cacheOwnerUserId = ?1", entry.userId));
    entry.refusedChanges = TRY(
        count(database, "SELECT COUNT(*) FROM dead_letter_queue WHERE cacheOwnerUserId = ?1", entry.userId));
    // Copies that were restored, are being moved or have no payload left aren't counted.
    entry.parkedCopies =
        TRY(count(database,
                  "SELECT COUNT(*) FROM sync_quarantine WHERE cacheOwnerUserId = ?1 "
                  "AND status NOT IN ('restored', 'moving') AND payload IS NOT NULL AND payload <> ''",
                  entry.userId));
    entry.deviceOnlyEntries = TRY(count_device_rows(database, entry.userId));
    // An entry without any server mode also passes this test, so its sync mode is read too.
    if (entry.serverMode != "local")
        entry.personalSyncMode = TRY(personal_sync_mode(database, entry.userId));
    return {};
}

} // namespace

Result<std::vector<AccountEntry>, CacheError>
list_accounts_in_conn(Database& database, const CachedDeviceKeys& keys,
                      const std::optional<std::string>& active_user_id) {
    std::vector<AccountEntry> entries;
    auto registry = TRY(load_registry(database, keys));
    for (auto& account : TRY(load_local_accounts(database, keys))) {
        AccountEntry entry{.userId = std::move(account.userId),
                           .remembered = account.remembered,
                           .hasOfflineSession = account.hasOfflineSession,
                           .offlineExpiresAt = account.offlineExpiresAt};
        // extract takes the row out of the registry. The loop below then meets only accounts that
        // aren't listed yet; a row left in place would be listed twice.
        if (auto row = registry.extract(entry.userId))
            take_registered(entry, row.mapped());
        entries.push_back(std::move(entry));
    }

    // Marks where the registered accounts begin, so that the sort leaves the ones before them in
    // their order.
    const auto first_registered = entries.size();
    for (auto& [user_id, row] : registry) {
        entries.push_back({.userId = user_id});
        take_registered(entries.back(), row);
    }
    // Newest first. An empty time compares as less than any other, so times of 100, none and 300
    // end up as 300, 100, none.
    std::ranges::sort(entries.begin() + first_registered, entries.end(), std::greater(),
                      &AccountEntry::updatedAt);

    for (auto& vault : TRY(local_vault::list_with_keys(database, keys))) {
        // A vault whose account is listed already adds nothing, not even its display name.
        if (holds(entries, vault.userId))
            continue;
        // A vault without a password opens without one anyway, so the remembered session is looked
        // up only for the others.
        const bool remembered = !vault.hasPassword || TRY(has_remembered_session(database, vault.userId));
        entries.push_back({.userId = std::move(vault.userId),
                           .profile = AccountProfile{.name = std::move(vault.displayName)},
                           .serverMode = "local",
                           .remembered = remembered,
                           .updatedAt = vault.updatedAt});
    }

    // Runs last because complete reads the server mode, which has to be set by then. One failed
    // query fails the whole list.
    for (auto& entry : entries)
        TRY(complete(entry, database, active_user_id));
    return entries;
}

Result<bool, CacheError> has_room_for(Database& database, const CachedDeviceKeys& keys,
                                      const std::string& user_id) {
    const auto accounts = TRY(list_accounts_in_conn(database, keys, std::nullopt));
    // With accounts A and B on the device, A still has room but C doesn't; with A alone, C has
    // room too.
    return accounts.size() < capacity || holds(accounts, user_id);
}

} // namespace velith::cache
