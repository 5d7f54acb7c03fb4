#pragma once

#include "ssh/connection/connection_error.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velith::ssh::jump {

// How people recognise a host on a route.
struct HopName {
    HopName(std::string name, std::string_view user, std::string_view host, std::uint16_t port);

    std::string name;
    std::string address;
};

// Makes the error texts of a route, which name the host that failed.
struct RouteNames {
    std::vector<HopName> jumps; // the one nearest to this computer first
    HopName target;

    // The text for a jump host that wasn't reached, trusted or signed in to.
    std::string jump_error(std::size_t index, std::string_view cause) const;
    // The text for the target. Without jump hosts it is the cause alone.
    std::string target_error(std::string_view cause) const;
    // The text for a jump host that refused to connect to the next host.
    std::string tunnel_error(std::size_t index, std::string_view cause) const;

  private:
    std::string label(std::size_t index) const;
};

// Why a jump host refused to connect to the next host.
std::string describe_channel_error(const ConnectionError& error);

} // namespace velith::ssh::jump
