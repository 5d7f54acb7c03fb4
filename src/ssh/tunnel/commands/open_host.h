#pragma once

#include "ssh/connect/connect_host.h"
#include "ssh/tunnel/host_tunnel.h"

namespace velith::ssh::tunnel {

// Both connect for the account of that epoch.

// With questions to the user, under a connection id by which it can be cancelled.
Opener open_interactive(shell::App app, std::string connection_id, HostChoice choice, std::uint64_t epoch);
// Without the user: whatever would need a question fails.
Opener reopener(shell::App app, HostChoice choice, std::uint64_t epoch);

} // namespace velith::ssh::tunnel
