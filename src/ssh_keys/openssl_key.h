#pragma once

#include "crypto/types.h"
#include "ssh_keys/openssl.h"

namespace velith::ssh::keys {

// `fields`: the private fields of an RSA or ECDSA key, as fields.h makes them. Null when they are damaged.
Pkey to_openssl(ByteView fields);
// Empty for kinds of keys that SSH doesn't have.
crypto::SecureBytes from_openssl(const EVP_PKEY* key);

} // namespace velith::ssh::keys
