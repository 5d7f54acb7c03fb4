#pragma once

#include "crypto/types.h"
#include "ssh_keys/wire.h"

#include <initializer_list>
#include <string_view>

// The private fields of a key, as an OpenSSH container has them: the algorithm's name, then its strings.
namespace velith::ssh::keys {

crypto::SecureBytes make_fields(std::string_view algorithm, std::initializer_list<ByteView> strings);
crypto::SecureBytes make_ed25519_fields(crypto::KeyView seed);

// Takes a key's fields off the front of what the reader has. Empty when they are damaged or unknown.
ByteView take_fields(wire::Reader& reader);

} // namespace velith::ssh::keys
