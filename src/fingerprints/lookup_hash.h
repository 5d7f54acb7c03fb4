#pragma once

#include "crypto/types.h"

#include <string>
#include <string_view>

namespace velith::fingerprints {

// Under the account's data key or a team's key: the same for an endpoint on all devices, and telling nothing
// to whoever lacks the key.
std::string lookup_hash(const crypto::SecureBytes& key, std::string_view hostname, std::uint16_t port);

} // namespace velith::fingerprints
