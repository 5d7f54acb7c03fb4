#pragma once

#include "crypto/types.h"
#include "keychain/secret_store.h"
#include "keychain/vault_entry.h"
#include "utils/result.h"

#include <functional>
#include <string>
#include <string_view>

// This installation's document in the desktop's keyring. It is read once and then kept in memory; every
// change is written back. All functions may wait for the user to unlock the keyring, and fail with a text.
namespace velith::keychain {

// Names the document, so that each kind of build has its own. The program calls this at its start, before any
// other function of this file. Later calls do nothing.
void init_vault_service(std::string_view application_identifier);

Result<Vault, std::string> read_vault();

// One change, while nobody else can make one. It is stored whole, or not at all when it fails.
using VaultChange = std::function<Result<void, std::string>(Vault&)>;
Result<void, std::string> change_vault(const VaultChange& change);

// The 32 bytes that all keys of this device are made from. Drawn when there are none yet; never replaced, not
// even when they can't be read.
Result<crypto::SecureBytes, std::string> load_or_generate_device_seed();

// Starts afresh on another store, as a new process would. For tests.
void use_secret_store(SecretStore store);

} // namespace velith::keychain
