#pragma once

#include "crypto/key_hierarchy.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <string>

namespace velith::account_scope {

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

} // namespace velith::account_scope
