#include "accounts/account_secret.h"
#include "accounts/commands/commands.h"
#include "crypto/key_hierarchy.h"
#include "crypto/primitives.h"
#include "key_manager/export_key_login.h"
#include "key_manager/pending_export_keys.h"
#include "utils/log.h"

// Commands that seal the account's data key for its server. The page sends it there.
namespace velith::accounts {

namespace {

using crypto::EncryptionSetupResult;

// Makes and seals the data key of a new account. The export key is put back, since the login that follows
// needs it.
Result<EncryptionSetupResult, Refusal> km_setup_encryption_with_pending_export_key(
    key_manager::KeyManagerState& keys, key_manager::PendingExportKeyState& pending,
    const std::string& flow_id, const std::string& user_id, std::int32_t dek_version) {
    constexpr std::string_view command = "km_setup_encryption_with_pending_export_key";
    log::info("[KeyManager] {}: flow_id={}", command, flow_id);
    auto export_key = TRY(pending.lock()->take_pending_export_key(flow_id));
    const auto key = TRY(key_manager::decode_export_key(export_key, command));
    const auto dek = crypto::random_key();
    auto setup = TRY(crypto::setup_encryption_with_export_key(dek.as_array(), key, {user_id, dek_version}));
    keys.lock()->mark_setup(flow_id, user_id, dek.as_array());
    pending.lock()->store(flow_id, std::move(export_key));
    return setup;
}

// Seals the signed-in account's data key again, for a new password.
Result<EncryptionSetupResult, Refusal> km_rewrap_dek_with_export_key(const shell::App& app,
                                                                     key_manager::KeyManagerState& keys,
                                                                     const SecureString& new_export_key,
                                                                     const CurrentSecretProof& current) {
    log::info("[KeyManager] km_rewrap_dek_with_export_key: Re-wrapping loaded DEK");
    const auto user_id = TRY(key_manager::signed_in_user(keys));
    const auto wrap = TRY(fetch_server_dek_wrap(app, user_id));
    const auto key = TRY(key_manager::decode_export_key(new_export_key, "rewrap_dek_with_export_key"));
    const auto manager = keys.lock();
    TRY(manager->require_session("[KeyManager] rewrap_dek_with_export_key"));
    TRY(manager->require_user(user_id));
    TRY(verify_current_secret(*manager, current, wrap));
    return crypto::setup_encryption_with_export_key(manager->session()->dek.as_array(), key,
                                                    {user_id, manager->session()->dek_version});
}

// Seals a data key that was opened with the recovery key, for a new password. When this fails, the recovery
// has to start anew.
Result<EncryptionSetupResult, Refusal>
km_rewrap_dek_with_pending_export_key(key_manager::PendingExportKeyState& pending, const std::string& flow_id,
                                      const std::string& user_id, std::int32_t dek_version) {
    constexpr std::string_view command = "km_rewrap_dek_with_pending_export_key";
    log::info("[KeyManager] {}: flow_id={}", command, flow_id);
    const auto store = pending.lock();
    const auto dek = TRY(store->take_recovered_dek(flow_id));
    auto export_key = TRY(store->take_pending_export_key(flow_id));
    const auto key = TRY(key_manager::decode_export_key(export_key, command));
    auto setup = TRY(crypto::setup_encryption_with_export_key(dek.as_array(), key, {user_id, dek_version}));
    store->store(flow_id, std::move(export_key));
    return setup;
}

} // namespace

void register_encryption_setup_commands(shell::Commands& commands) {
    commands.add("km_setup_encryption_with_pending_export_key", km_setup_encryption_with_pending_export_key);
    commands.add("km_rewrap_dek_with_export_key", km_rewrap_dek_with_export_key);
    commands.add("km_rewrap_dek_with_pending_export_key", km_rewrap_dek_with_pending_export_key);
}

} // namespace velith::accounts
