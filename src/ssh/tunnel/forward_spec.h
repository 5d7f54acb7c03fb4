#pragma once

#include "utils/json_value.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace velith::ssh::tunnel {

inline constexpr std::size_t MAX_HOST_FORWARDS = 32;

// A port of this computer that leads to an address as a host sees it.
struct ForwardSpec {
    std::string id; // within its host
    std::optional<std::string> name;
    std::uint16_t localPort = 0;
    std::string targetHost;
    std::uint16_t targetPort = 0;

    Result<void, std::string> check() const;
    // How messages name where it leads.
    std::string destination() const;

    bool operator==(const ForwardSpec&) const = default;
};
BOOST_DESCRIBE_STRUCT(ForwardSpec, (), (id, name, localPort, targetHost, targetPort))

// Checks the forwards that somebody wants for one host.
Result<void, std::string> check_request(std::span<const ForwardSpec> forwards);

// One of the rules that a host's record keeps, when it is a local forward that could be started.
std::optional<ForwardSpec> local_rule(const json::Value& rule);

} // namespace velith::ssh::tunnel
