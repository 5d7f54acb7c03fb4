/*
 * Answers the pages' questions about the device's accounts, its active user and its local vaults.
 * register_account_commands ties each handler to the name that pages call. Except for the device
 * id, the data comes from the store: the handler gives with_store a piece of work that receives
 * the database and the device's keys, and a failure reaches the page as text.
 */
#include "cache/account_registry/account_list.h"
#include "cache/account_registry/local_vault_list.h"
#include "cache/commands/commands.h"
#include "cache/secure_state/device_state.h"
#include "cache/secure_state/local_accounts.h"
#include "cache/store/store.h"
#include "utils/log.h"

// Commands that pages may call no matter who is signed in, or whether anybody is.
namespace velith::cache {

struct LocalStartupState {
    std::optional<std::string> activeUserId;
    bool tampered = false;
    std::vector<LocalAccountSummary> localAccounts;
};
// Boost.Describe knows only the members listed here. A field added to the struct must be added to
// this list too, or code that goes by the description won't see it.
BOOST_DESCRIBE_STRUCT(LocalStartupState, (), (activeUserId, tampered, localAccounts))

namespace {

Result<LocalStartupState, std::string> cache_get_local_startup_state(DeviceCache& device) {
    log::debug("[SecureState] cache_get_local_startup_state called");
    return with_store(
        device,
        [](Database& database, const CachedDeviceKeys& keys) -> Result<LocalStartupState, CacheError> {
            // Both reads belong to one with_store call, so that the active user and the accounts
            // fit together. If either fails, the page gets no partial state.
            auto state = TRY(load_device_state(database, keys));
            return LocalStartupState{std::move(state.activeUserId), state.tampered,
                                     TRY(load_local_accounts(database, keys))};
        });
}

Result<std::optional<std::string>, std::string> cache_get_active_user_id(DeviceCache& device) {
    // Takes the id out of the full startup state, so this also fails when the local accounts can't
    // be read.
    return TRY(cache_get_local_startup_state(device)).activeUserId;
}

Result<void, std::string> cache_clear_active_user(DeviceCache& device) {
    log::info("[SecureState] cache_clear_active_user called");
    return with_store(device, [](Database& database, const CachedDeviceKeys& keys) {
        // Storing no user id is what signs the device out here. The handler itself touches no
        // account or vault.
        return upsert_device_state(database, keys, std::nullopt);
    });
}

// Must not run on the main thread, since the keyring may have to ask the user first.
Result<std::string, std::string> cache_get_device_id(DeviceCache& device) {
    // Needs only the device's keys and not the store, so a page can ask for the id before the
    // cache is open.
    const auto keys = get_device_keys(device.keys);
    if (!keys)
        return Fail(keys.error().user_message());
    return (*keys)->device_id_text();
}

Result<std::optional<std::string>, std::string> cache_lookup_user_id_by_email(DeviceCache& device,
                                                                              const std::string& email) {
    log::debug("[SecureState] cache_lookup_user_id_by_email called");
    return with_store(device, [&](Database& database, const CachedDeviceKeys& keys) {
        return lookup_user_id_by_email(database, keys, email);
    });
}

Result<std::vector<AccountEntry>, std::string> accounts_list(DeviceCache& device) {
    return with_store(device,
                      [](Database& database,
                         const CachedDeviceKeys& keys) -> Result<std::vector<AccountEntry>, CacheError> {
                          // The list depends on the active user, so the device state is read
                          // first, within the same turn at the store.
                          const auto state = TRY(load_device_state(database, keys));
                          return list_accounts_in_conn(database, keys, state.activeUserId);
                      });
}

Result<std::vector<LocalVaultSummary>, std::string> local_vault_list(DeviceCache& device) {
    // list_still_local already takes the database and the keys, so it serves as the work without a
    // lambda around it.
    return with_store(device, list_still_local);
}

} // namespace

// These names are the contract with the pages: a changed string breaks their calls, while a
// handler may be renamed freely.
void register_account_commands(shell::Commands& commands) {
    commands.add("cache_get_local_startup_state", cache_get_local_startup_state);
    commands.add("cache_get_active_user_id", cache_get_active_user_id);
    commands.add("cache_clear_active_user", cache_clear_active_user);
    commands.add("cache_get_device_id", cache_get_device_id);
    commands.add("cache_lookup_user_id_by_email", cache_lookup_user_id_by_email);
    commands.add("accounts_list", accounts_list);
    commands.add("local_vault_list", local_vault_list);
}

} // namespace velith::cache
