#pragma once

#include "accounts/local_vaults/local_vaults.h"
#include "crypto/key_hierarchy.h"
#include "key_manager/pending_export_keys.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <string>

namespace velith::accounts {

// What a server needs to take over a vault of this device. All texts are Base64.
struct LocalVaultUpgrade {
    crypto::EncryptionSetupResult encryption;
    std::int32_t dekVersion = 0;
    std::string recoveryBlob;
    std::string recoveryNonce;
    bool recoveryConfirmed = false;
    std::string signingPublicKey;
    std::string encryptedSigningKey;
    std::string signingKeyNonce;
    std::string recoveryProofPublicKey;
    std::string recoveryProofKeySignature;
};
BOOST_DESCRIBE_STRUCT(LocalVaultUpgrade, (),
                      (encryption, dekVersion, recoveryBlob, recoveryNonce, recoveryConfirmed,
                       signingPublicKey, encryptedSigningKey, signingKeyNonce, recoveryProofPublicKey,
                       recoveryProofKeySignature))

// The steps by which the open local vault becomes an account of a server, in their order. Nothing is
// encrypted again: the server gets the same data key, sealed under the export key that waits under flow_id.

// Checks the vault's password, if it has one, and then allows one call of km_local_vault_prepare_upgrade.
Result<void, Refusal> km_local_vault_authorize_upgrade(LocalVaults& vaults,
                                                       key_manager::KeyManagerState& keys,
                                                       key_manager::PendingExportKeyState& pending,
                                                       const std::string& user_id, const std::string& flow_id,
                                                       Password password);

// Whether the data key that the server holds sealed is this vault's.
Result<bool, Refusal> km_local_vault_server_matches(LocalVaults& vaults, key_manager::KeyManagerState& keys,
                                                    key_manager::PendingExportKeyState& pending,
                                                    const std::string& user_id, const std::string& flow_id,
                                                    const std::string& encrypted_dek,
                                                    const std::string& dek_nonce, std::int32_t dek_version);

Result<LocalVaultUpgrade, Refusal>
km_local_vault_prepare_upgrade(LocalVaults& vaults, key_manager::KeyManagerState& keys,
                               key_manager::PendingExportKeyState& pending, const std::string& user_id,
                               const std::string& flow_id, std::int32_t dek_version);

// Deletes the local vault's row from this device, once the account is recorded with its server.
Result<void, Refusal> km_local_vault_finish_upgrade(key_manager::KeyManagerState& keys,
                                                    cache::DeviceCache& device, const std::string& user_id);

} // namespace velith::accounts
