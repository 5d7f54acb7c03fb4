#pragma once

#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What pages hear of forwards.
namespace velith::ssh::tunnel {

enum class TunnelState : std::uint8_t {
    connecting,
    open,
    reconnecting,
    lost, // it won't come back by itself
};

struct ForwardStatus {
    std::string id;
    json::Omitted<std::string> name;
    std::uint16_t localPort = 0;
    std::string targetHost;
    std::uint16_t targetPort = 0;
    bool sticksToSession = false;     // it ends with its terminals
    std::optional<std::string> error; // of the last connection through it
};
BOOST_DESCRIBE_STRUCT(ForwardStatus, (),
                      (id, name, localPort, targetHost, targetPort, sticksToSession, error))

// The event "tunnels-changed" has one of these for each host.
struct HostTunnels {
    std::string hostId;
    std::string hostName;
    TunnelState state{};
    std::optional<std::string> error;
    std::vector<ForwardStatus> forwards;
};
BOOST_DESCRIBE_STRUCT(HostTunnels, (), (hostId, hostName, state, error, forwards))

struct ForwardFailure {
    std::string id;
    std::uint16_t localPort = 0;
    std::string message;
};
BOOST_DESCRIBE_STRUCT(ForwardFailure, (), (id, localPort, message))

struct StartOutcome {
    std::vector<HostTunnels> tunnels;
    std::vector<ForwardFailure> failed;
    bool opened = false; // a new connection to the host
};
BOOST_DESCRIBE_STRUCT(StartOutcome, (), (tunnels, failed, opened))

} // namespace velith::ssh::tunnel

template <>
inline constexpr auto velith::json::words<velith::ssh::tunnel::TunnelState> =
    std::to_array<velith::json::Word<velith::ssh::tunnel::TunnelState>>(
        {{velith::ssh::tunnel::TunnelState::connecting, "connecting"},
         {velith::ssh::tunnel::TunnelState::open, "open"},
         {velith::ssh::tunnel::TunnelState::reconnecting, "reconnecting"},
         {velith::ssh::tunnel::TunnelState::lost, "lost"}});
