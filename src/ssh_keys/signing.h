#pragma once

#include "utils/bytes.h"
#include "utils/result.h"

#include <string>
#include <string_view>

namespace velith::ssh::keys {

// `fields`: the algorithm's name and the private fields, as fields.h makes them.

Result<Bytes, std::string> sign(ByteView fields, std::string_view signature_algorithm, ByteView message);

// Whether the private half makes signatures that fit the public one. DSA and security keys sign nothing here
// and pass when they are whole.
bool halves_match(ByteView fields);

} // namespace velith::ssh::keys
