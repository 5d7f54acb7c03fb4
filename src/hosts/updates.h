#pragma once

#include "hosts/types.h"

namespace velith::hosts {

// Puts the members that a page has changed into the host. An invalid value leaves the old one in place.
void apply_host_updates(DecryptedSshHost& host, const json::Value& updates);

} // namespace velith::hosts
