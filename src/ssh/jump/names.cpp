#include "ssh/jump/names.h"

#include "utils/text.h"

#include <fmt/format.h>

namespace velith::ssh::jump {

HopName::HopName(std::string name, std::string_view user, std::string_view host, std::uint16_t port)
    : name(std::move(name)), address(fmt::format("{}{}{}:{}", user, user.empty() ? "" : "@", host, port)) {}

std::string RouteNames::label(std::size_t index) const {
    const auto& hop = jumps.at(index);
    return fmt::format("Jump host {}/{} \"{}\" ({})", index + 1, jumps.size(), hop.name, hop.address);
}

std::string RouteNames::jump_error(std::size_t index, std::string_view cause) const {
    return fmt::format("{}: {}", label(index), cause);
}

std::string RouteNames::target_error(std::string_view cause) const {
    if (jumps.empty())
        return std::string(cause);
    std::string via;
    for (const auto& hop : jumps)
        via.append(via.empty() ? "" : " → ").append(hop.name);
    return fmt::format("Target \"{}\" ({}, via {}): {}", target.name, target.address, via, cause);
}

std::string RouteNames::tunnel_error(std::size_t index, std::string_view cause) const {
    const auto& next = index + 1 < jumps.size() ? jumps[index + 1] : target;
    return fmt::format("{} could not open a tunnel to \"{}\" ({}): {}", label(index), next.name, next.address,
                       cause);
}

std::string describe_channel_error(const ConnectionError& error) {
    if (error.kind != ConnectionError::Kind::refused)
        return error.text;
    switch (error.code) {
    case 1: return "forwarding is not allowed there (AllowTcpForwarding)";
    case 2: return "the connection failed";
    case 3: return "forwarding is not supported there";
    case 4: return "the jump host is out of resources";
    default: break;
    }
    const auto said = text::without_controls(error.text, 200);
    const auto reason = text::trim(said);
    return reason.empty() ? "the jump host refused it" : fmt::format("the jump host refused it ({})", reason);
}

} // namespace velith::ssh::jump
