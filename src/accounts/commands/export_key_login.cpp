/*
 * Signs an account in with its export key, which either comes from the page or has been waiting
 * under a flow id. Both commands check the data key's version against the floor kept on this
 * device, log in, and then run after_login. Whatever fails before that leaves the floor and the
 * local vaults alone.
 */
#include "key_manager/export_key_login.h"

#include "accounts/commands/commands.h"
#include "accounts/local_vaults/local_vaults.h"
#include "key_manager/dek_floor.h"
#include "key_manager/pending_export_keys.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

// Must run only after a successful login. Otherwise a version that never opened anything would be
// recorded as the floor for later logins.
void after_login(LocalVaults& vaults, cache::DeviceCache& device, const std::string& user_id,
                 std::int32_t dek_version) {
    key_manager::dek_floor::record(device, user_id, dek_version);
    vaults.drop_superseded_local_vault(user_id);
}

Result<void, Refusal> km_login_with_export_key(key_manager::KeyManagerState& keys, LocalVaults& vaults,
                                               cache::DeviceCache& device, const SecureString& export_key,
                                               const key_manager::UserEncryptionData& data,
                                               const std::string& user_id) {
    constexpr std::string_view command = "km_login_with_export_key";
    log::info("[KeyManager] {}: Starting login for user_id: {}", command, user_id);
    const auto key = TRY(key_manager::decode_export_key(export_key, command));
    TRY(key_manager::dek_floor::check(key_manager::dek_floor::read(device, user_id), data.dekVersion));
    TRY(key_manager::login_with_export_key(keys, user_id, data, key));
    after_login(vaults, device, user_id, data.dekVersion);
    return {};
}

// The export key waits in the back end. Once the data key's version has passed its check, the export key is
// used up, even if the login fails.
Result<void, Refusal> km_login_with_pending_export_key(key_manager::KeyManagerState& keys,
                                                       key_manager::PendingExportKeyState& pending,
                                                       LocalVaults& vaults, cache::DeviceCache& device,
                                                       const std::string& flow_id,
                                                       const key_manager::UserEncryptionData& data,
                                                       const std::string& user_id) {
    constexpr std::string_view command = "km_login_with_pending_export_key";
    log::info("[KeyManager] {}: Starting login for user_id={} flow_id={}", command, user_id, flow_id);
    // Checked before the export key is taken, so a refused version leaves the key waiting under
    // its flow.
    TRY(key_manager::dek_floor::check(key_manager::dek_floor::read(device, user_id), data.dekVersion));
    auto export_key = TRY(pending.lock()->take_pending_export_key(flow_id));
    // Set by km_setup_encryption_with_pending_export_key under the same flow id, and empty for a
    // flow that made no new data key. It is taken before the login, so a failed login uses it up
    // as well.
    const auto mark = keys.lock()->take_setup_mark(flow_id);
    const auto key = TRY(key_manager::decode_export_key(export_key, command));
    {
        // The block lets go of the manager before after_login runs. The command above does the
        // same by discarding the result.
        const auto manager = TRY(key_manager::login_with_export_key(keys, user_id, data, key));
        // Only a login that completes a setup hands its export key on to the manager. The move is
        // fine at this point because the login has already used the decoded key.
        if (mark)
            manager->grant_setup(*mark, std::move(export_key));
    }
    after_login(vaults, device, user_id, data.dekVersion);
    return {};
}

} // namespace

void register_export_key_login_commands(shell::Commands& commands) {
    commands.add("km_login_with_export_key", km_login_with_export_key);
    commands.add("km_login_with_pending_export_key", km_login_with_pending_export_key);
}

} // namespace velith::accounts
