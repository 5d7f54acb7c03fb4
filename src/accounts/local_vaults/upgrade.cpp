/*
 * Turns the open local vault into a server account, working on the key manager's session and the
 * export key that waits under flow_id. Authorizing proves the password and leaves a grant, which
 * preparing spends to return the vault's keys sealed for the server. Finishing then drops the
 * local row and moves the keychain secret. Where both locks are needed, the key manager's is taken
 * before that of the pending export keys.
 */
#include "accounts/local_vaults/upgrade.h"

#include "cache/account_registry/local_vault_list.h"
#include "cache/account_registry/registry.h"
#include "cache/store/store.h"
#include "crypto/decode_exact.h"
#include "crypto/recovery_proof.h"
#include "key_manager/export_key_login.h"
#include "keychain/account_secrets.h"
#include "utils/base64.h"
#include "utils/log.h"

namespace velith::accounts {

namespace {

// The export key stays where it waits: the sign-in after the upgrade needs it.
Result<SecureString, Refusal> copy_export_key(key_manager::PendingExportKeyState& pending,
                                              const std::string& flow_id) {
    // One lock spans the take and the store, so no other thread finds the slot empty in between.
    // If the take fails, nothing is stored.
    const auto store = pending.lock();
    auto export_key = TRY(store->take_pending_export_key(flow_id));
    store->store(flow_id, export_key);
    return export_key;
}

} // namespace

Result<void, Refusal> km_local_vault_authorize_upgrade(LocalVaults& vaults,
                                                       key_manager::KeyManagerState& keys,
                                                       key_manager::PendingExportKeyState& pending,
                                                       const std::string& user_id, const std::string& flow_id,
                                                       Password password) {
    // Deriving a key from the password runs without the key manager's lock, so the signed-in
    // account can change meanwhile. The confirmation under the lock therefore compares the opened
    // key with the session before anything is granted.
    const auto dek = TRY(vaults.open_local_vault_with(user_id, std::move(password)));
    const auto manager = keys.lock();
    TRY(confirm_opened_local_vault(*manager, user_id, dek));
    manager->grant_upgrade(user_id, TRY(copy_export_key(pending, flow_id)));
    return {};
}

// Malformed Base64, a nonce of the wrong size and a failed unwrap all give false. A wrong user, a
// vault that can't be loaded or an export key that can't be taken is a failure instead.
Result<bool, Refusal> km_local_vault_server_matches(LocalVaults& vaults, key_manager::KeyManagerState& keys,
                                                    key_manager::PendingExportKeyState& pending,
                                                    const std::string& user_id, const std::string& flow_id,
                                                    const std::string& encrypted_dek,
                                                    const std::string& dek_nonce, std::int32_t dek_version) {
    const auto manager = keys.lock();
    TRY(manager->require_user(user_id));
    // Only success matters here: the record is not used, because the comparison is with the
    // session's key.
    TRY(vaults.load_local_vault(user_id));
    const auto sealed = base64::decode(encrypted_dek);
    const auto nonce = crypto::decode_exact<crypto::Nonce>(dek_nonce);
    if (!sealed || !nonce)
        return false;
    const auto export_key = TRY(key_manager::decode_export_key(TRY(copy_export_key(pending, flow_id)),
                                                               "km_local_vault_server_matches"));
    const auto dek = crypto::derive_kek_and_unwrap_dek_from_export_key(export_key, *sealed, *nonce,
                                                                       {user_id, dek_version});
    return dek && *dek == manager->session()->dek;
}

Result<LocalVaultUpgrade, Refusal>
km_local_vault_prepare_upgrade(LocalVaults& vaults, key_manager::KeyManagerState& keys,
                               key_manager::PendingExportKeyState& pending, const std::string& user_id,
                               const std::string& flow_id, std::int32_t dek_version) {
    constexpr std::string_view command = "km_local_vault_prepare_upgrade";
    const auto manager = keys.lock();
    TRY(manager->require_user(user_id));
    auto export_key = TRY(pending.lock()->take_pending_export_key(flow_id));
    // The grant is redeemed with the user and the export key it was given for. Without one the key
    // goes back, so the page can ask for the password and retry with the same flow_id.
    if (!manager->take_upgrade_grant(user_id, export_key)) {
        pending.lock()->store(flow_id, std::move(export_key));
        return Fail("Confirm this account's password to turn it into a cloud account");
    }

    // A failure from here on uses up the export key, so the page has to begin again with a new password
    // exchange.
    auto vault = TRY(vaults.load_local_vault(user_id));
    const auto dek = manager->session()->dek.as_array();
    auto encryption = TRY(crypto::setup_encryption_with_export_key(
        dek, TRY(key_manager::decode_export_key(export_key, command)), {user_id, dek_version}));
    // The proof key is computed from the data key and the user id. The vault's own signing key
    // then signs it for this user, which ties the two keys together for the server.
    const auto proof_key = crypto::proof_public_key(dek, user_id);
    const auto signing_key = TRY(
        crypto::open_signing_key(vault.signing.encrypted_private_key, vault.signing.private_key_nonce, dek));
    const auto binding = TRY(crypto::sign_binding(signing_key, user_id, proof_key));
    pending.lock()->store(flow_id, std::move(export_key));
    log::info("[KeyManager] {}: local account {} wrapped for its server", command, user_id);
    // The recovery fields are encoded here, while the private signing key is passed on as stored,
    // still sealed under the unchanged data key.
    return LocalVaultUpgrade{
        .encryption = std::move(encryption),
        .dekVersion = vault.dekVersion,
        .recoveryBlob = base64::encode(vault.recoveryBlob),
        .recoveryNonce = base64::encode(vault.recoveryNonce),
        .recoveryConfirmed = vault.recoveryConfirmed,
        .signingPublicKey = std::move(vault.signing.public_key),
        .encryptedSigningKey = std::move(vault.signing.encrypted_private_key),
        .signingKeyNonce = std::move(vault.signing.private_key_nonce),
        .recoveryProofPublicKey = base64::encode(proof_key),
        .recoveryProofKeySignature = base64::encode(binding),
    };
}

// Can be repeated: if moving the keychain secret fails after the row was dropped, the next call
// finds no row, skips the drop and tries the move again.
Result<void, Refusal> km_local_vault_finish_upgrade(key_manager::KeyManagerState& keys,
                                                    cache::DeviceCache& device, const std::string& user_id) {
    const auto manager = keys.lock();
    TRY(manager->require_user(user_id));
    const auto dek = manager->session()->dek.as_array();
    const auto origin = TRY(
        cache::with_store(device,
                          [&](cache::Database& database,
                              const cache::CachedDeviceKeys& device_keys) -> Result<std::string, Refusal> {
                              auto origin = TRY(cache::recorded_auth_origin(database, device_keys, user_id));
                              if (!origin)
                                  return Fail("Record the account with its server first");
                              // A missing row passes. If an existing one is not dropped for the
                              // session's data key, the call fails before the keychain is touched.
                              if (TRY(cache::local_vault::load(database, device_keys, user_id)) &&
                                  !TRY(cache::drop_if_superseded(database, device_keys, user_id, dek)))
                                  return Fail("The open vault is not this local account's");
                              return std::move(*origin);
                          }));
    TRY(keychain::move_local_sek_to_server(user_id, origin));
    log::info("[KeyManager] km_local_vault_finish_upgrade: {} now has a server", user_id);
    return {};
}

} // namespace velith::accounts
