#include "ssh/connect/route_credentials.h"

#include "ssh/auth/hardware_key.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::ssh {

std::vector<Address> addresses_of(const hosts::DecryptedSshHost& host, const jump::Route& route) {
    std::vector<Address> addresses;
    for (const auto& [id, jump_host] : route)
        addresses.emplace_back(jump_host.host, jump_host.port);
    addresses.emplace_back(host.host, host.port);
    return addresses;
}

Result<void, std::string> require_chosen_addresses(const ChosenAddresses& chosen,
                                                   const std::vector<Address>& now) {
    if (chosen && *chosen != now)
        return Fail(destination_changed);
    return {};
}

Result<void, std::string> require_unchanged_logins(const LoginDigests& digests, const std::string& host_id,
                                                   const hosts::DecryptedSshHost& host,
                                                   const jump::Route& route) {
    const auto check = [&](const std::string& id,
                           const hosts::DecryptedSshHost& now) -> Result<void, std::string> {
        const auto meant = digests.find(id);
        if (meant == digests.end() || meant->second == now.login_digest())
            return {};
        log::warn("[SSH] Host {} was changed since somebody chose its login - refusing", id);
        return Fail(
            fmt::format("The address or login of \"{}\" was changed meanwhile. Try again.", now.name));
    };
    for (const auto& [id, jump_host] : route)
        TRY(check(id, jump_host));
    return check(host_id, host);
}

Result<RouteCredentials, std::string> route_credentials(vault::VaultManagerState& vault,
                                                        const HostChoice& choice,
                                                        const hosts::DecryptedSshHost& host,
                                                        const jump::Route& route) {
    const auto check_hardware_key = [&](const hosts::DecryptedSshHost& host,
                                        Login& login) -> Result<void, std::string> {
        if (auto passes = require_hardware_key(choice.hardware_key_team_ids, host, login.method, false);
            !passes)
            return Fail("Failed to connect: " + passes.error());
        return {};
    };

    TRY(require_chosen_addresses(choice.addresses, addresses_of(host, route)));
    if (auto unchanged = require_unchanged_logins(choice.login_digests, choice.host_id, host, route);
        !unchanged)
        return Fail("Failed to connect: " + unchanged.error());
    RouteCredentials credentials{TRY(host_auth_from_vault(vault, host, choice.override_identity_id)), {}};
    TRY(check_hardware_key(host, credentials.target));
    HopPosition position{0, static_cast<std::uint32_t>(route.size())};
    for (const auto& [id, jump_host] : route) {
        ++position.index;
        auto login =
            host_auth_from_vault(vault, jump_host, identity_for(choice.jump_override_identity_ids, id));
        if (!login)
            return Fail(fmt::format("Failed to connect: Jump host {}/{} \"{}\": {}", position.index,
                                    position.count, jump_host.name, login.error()));
        TRY(check_hardware_key(jump_host, *login));
        auto context = HostKeyContext::for_host(id, jump_host, login->method, position);
        credentials.hops.push_back({std::move(*login), std::move(context)});
    }
    return credentials;
}

Result<void, std::string> refuse_security_keys(const hosts::DecryptedSshHost& target,
                                               const RouteCredentials& logins, std::string_view advice) {
    const auto needs_touch = [](const Login& login) {
        return std::holds_alternative<SecurityKeyLogin>(login.method);
    };
    if (needs_touch(logins.target) || std::ranges::any_of(logins.hops, needs_touch, &jump::Hop::login))
        return Fail(fmt::format("\"{}\" signs in with a FIDO2 security key, which needs a touch. {}",
                                target.name, advice));
    return {};
}

} // namespace velith::ssh
