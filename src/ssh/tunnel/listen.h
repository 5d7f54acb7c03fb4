#pragma once

#include "ssh/tunnel/host_tunnel.h"
#include "utils/descriptor.h"

namespace velith::ssh::tunnel {

class TunnelManager;

// Listens on 127.0.0.1 and, where there is one, on [::1]: nobody but this computer reaches a forward. A
// failure is the text for the user.
Result<std::vector<Descriptor>, std::string> bind_loopback(std::uint16_t port);

// Takes connections until the token is asked to stop, and passes each on through the host. Each keeps `use`.
void accept_connections(TunnelManager& tunnels, const std::shared_ptr<HostTunnel>& host,
                        const ForwardSpec& forward, std::vector<Descriptor> listeners,
                        const std::weak_ptr<const void>& use, const std::stop_token& stop);

// Why a host refused to connect to a forward's destination.
std::string describe_channel_error(const ConnectionError& error, const std::string& destination);

} // namespace velith::ssh::tunnel
