#pragma once

#include "error/refusal.h"
#include "key_manager/key_manager.h"
#include "keychain/account_slot.h"

#include <boost/describe/class.hpp>

// Auto-unlock: the data key is kept in the cache, sealed under a session key (SEK) that lies in the keyring.
// It takes both to open the vault. Failures are texts for the page.
namespace velith::key_manager {

struct SekSessionResult {
    std::string encryptedDekLocal; // in Base64, as is the next
    std::string sekNonce;
    std::int32_t dekVersion = 0;
};
BOOST_DESCRIBE_STRUCT(SekSessionResult, (), (encryptedDekLocal, sekNonce, dekVersion))

// Draws a new session key for the signed-in account: what was sealed under an older one no longer opens.
Result<SekSessionResult, Refusal> store_session_with(const KeyManager& keys, const std::string& user_id,
                                                     const keychain::SlotScope& scope);

// Gives the data key. May wait for the user to unlock the keyring.
Result<crypto::SecureBytes, Refusal> unwrap_sek_session(const std::string& user_id,
                                                        const keychain::SlotScope& scope,
                                                        const std::string& encrypted_dek_local,
                                                        const std::string& sek_nonce,
                                                        std::int32_t dek_version);

} // namespace velith::key_manager
