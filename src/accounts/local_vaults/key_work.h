#pragma once

#include "cache/local_vault/local_vault.h"
#include "crypto/key_hierarchy.h"
#include "error/refusal.h"
#include "utils/clock.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <optional>
#include <string>
#include <string_view>

// Creates, unwraps and rewraps the data key of a local vault. With a password that takes seconds, so call
// these without any lock held. Failures are texts for the page.
namespace velith::accounts {

using Password = std::optional<SecureString>;

// An empty password counts as none.
Password optional_password(Password password);

struct LocalVaultSeal {
    const crypto::Argon2Params& cost; // for new passwords; an existing one keeps its cost
    crypto::KeyView device_key;       // wraps the key of a vault without a password
};

struct NewLocalVault {
    cache::LocalVaultRecord record;
    crypto::SecureBytes dek;
    SecureString recovery_key_mnemonic; // shown once, and stored nowhere
};

struct RecoveredLocalVault {
    crypto::SecureBytes dek;
    crypto::LocalVaultWrap wrap;
};

// Without a password the vault opens on this device alone.
Result<crypto::LocalVaultWrap, Refusal> wrap_local_dek(crypto::KeyView dek, const Password& password,
                                                       std::string_view account_id,
                                                       const LocalVaultSeal& seal);

Result<NewLocalVault, Refusal> new_local_vault(const Password& password,
                                               std::optional<std::string> display_name,
                                               const LocalVaultSeal& seal, const Clock& clock);

Result<crypto::SecureBytes, Refusal> open_local_vault(const cache::LocalVaultRecord& record,
                                                      const Password& password, crypto::KeyView device_key);

Result<crypto::LocalVaultWrap, Refusal> rewrap_local_vault(const cache::LocalVaultRecord& record,
                                                           const Password& current, const Password& next,
                                                           const LocalVaultSeal& seal);

Result<RecoveredLocalVault, Refusal> recover_local_vault(const cache::LocalVaultRecord& record,
                                                         const SecureString& recovery_key_mnemonic,
                                                         const Password& next, const LocalVaultSeal& seal);

} // namespace velith::accounts
