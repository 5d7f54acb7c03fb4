#pragma once

#include "cache/secure_state/offline_permit.h"
#include "crypto/ed25519.h"
#include "support/bytes.h"
#include "utils/base64.h"

// Offline sessions as a server and the page would make them.
namespace velith::support {

// The first key of RFC 8032.
inline const crypto::SigningKey& server_key() {
    static const crypto::SigningKey key(
        crypto::SecureBytes(
            test::from_hex("9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60"))
            .as_array());
    return key;
}

inline cache::OfflinePermitRecord signed_permit(cache::OfflinePermitRecord permit) {
    permit.signingPublicKey = base64::encode(server_key().public_key());
    permit.signature = base64::encode(server_key().sign(cache::build_offline_permit_message(permit)));
    return permit;
}

} // namespace velith::support
