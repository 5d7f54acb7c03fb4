#pragma once

#include "ssh/keys/wire.h"
#include "utils/bytes.h"
#include "utils/result.h"

#include <string>
#include <string_view>

namespace velith::ssh::keys {

// `fields`: the algorithm's name and the private fields as an OpenSSH container has them.

// Takes them off the front of what the reader has. Empty when they are damaged or of an unknown kind.
ByteView take_fields(wire::Reader& reader);

Result<Bytes, std::string> sign(ByteView fields, std::string_view signature_algorithm, ByteView message);

// Whether the private half makes signatures that fit the public one. DSA and security keys sign nothing here
// and pass when they are whole.
bool halves_match(ByteView fields);

} // namespace velith::ssh::keys
