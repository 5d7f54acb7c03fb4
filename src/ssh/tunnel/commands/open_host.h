#pragma once

#include "ssh/connect/connect_host.h"
#include "ssh/tunnel/host_tunnel.h"

namespace velith::ssh::tunnel {

// What both functions return connects for the account with that epoch (see key_manager::StaleOwner).

// The Opener asks the user where needed. The connection id is the one by which a page can cancel it.
// With a destination it connects only as long as the host still leads there.
Opener open_interactive(shell::App app, std::string connection_id, HostChoice choice, std::uint64_t epoch,
                        std::optional<Destination> expected = {});
// The Reopener asks nobody: it fails where the user would have to be asked.
Reopener reopener(shell::App app, HostChoice choice, std::uint64_t epoch);

} // namespace velith::ssh::tunnel
