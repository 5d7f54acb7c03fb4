#pragma once

#include "crypto/types.h"

#include <string>
#include <string_view>

namespace velith::fingerprints {

// A keyed hash of an endpoint, under the account's data key or a team's key. It is the same on all devices
// and reveals nothing without the key.
std::string lookup_hash(const crypto::SecureBytes& key, std::string_view hostname, std::uint16_t port);

} // namespace velith::fingerprints
