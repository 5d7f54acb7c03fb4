#pragma once

#include "ssh/connect/connect_host.h"
#include "ssh/tunnel/host_tunnel.h"

namespace velith::ssh::tunnel {

// Both functions return an Opener, which connects for the account with that epoch (see
// key_manager::StaleOwner).

// The Opener asks the user where needed. The connection id is the one by which a page can cancel it.
Opener open_interactive(shell::App app, std::string connection_id, HostChoice choice, std::uint64_t epoch);
// The Opener asks nobody: it fails where the user would have to be asked.
Opener reopener(shell::App app, HostChoice choice, std::uint64_t epoch);

} // namespace velith::ssh::tunnel
