#pragma once

#include "hosts/types.h"

namespace velith::hosts {

// Puts the members that a page has changed into the host. A value that doesn't fit leaves what was there.
void apply_host_updates(DecryptedSshHost& host, const json::Value& updates);

} // namespace velith::hosts
