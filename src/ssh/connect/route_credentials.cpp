/*
 * Collects the logins for a host and its jump hosts, after making sure that the records are still
 * those for which the user made the choice. require_unchanged guards the start of
 * route_credentials, so no login is fetched for a changed record. refuse_security_keys can then be
 * asked about the finished credentials, before anything connects.
 */
#include "ssh/connect/route_credentials.h"

#include "ssh/auth/hardware_key.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::ssh {

Result<void, std::string> require_unchanged(const HostChoice& choice, const hosts::DecryptedSshHost& host,
                                            const jump::Route& route) {
    std::vector<Address> addresses;
    const auto check = [&](const std::string& id,
                           const hosts::DecryptedSshHost& now) -> Result<void, std::string> {
        addresses.emplace_back(now.host, now.port);
        // Only hosts with a digest in the choice are compared. One without a digest passes here,
        // but its address still counts in the comparison below.
        const auto meant = choice.loginDigests.value.find(id);
        if (meant == choice.loginDigests.value.end() || meant->second == now.login_digest())
            return {};
        log::warn("[SSH] Host {} was changed since somebody chose its login - refusing", id);
        return Fail(
            fmt::format("The address or login of \"{}\" was changed meanwhile. Try again.", now.name));
    };
    for (const auto& [id, jump_host] : route)
        TRY(check(id, jump_host));
    TRY(check(choice.hostEntryId, host));
    // Compares the full list, jump hosts in order and the target last. This notices a jump host
    // that was added, removed or moved, which the digests of single hosts can't show.
    if (choice.destination && *choice.destination != addresses)
        return Fail(destination_changed);
    return {};
}

Result<RouteCredentials, std::string> route_credentials(vault::VaultManagerState& vault,
                                                        const HostChoice& choice,
                                                        const hosts::DecryptedSshHost& host,
                                                        const jump::Route& route) {
    const auto check_hardware_key = [&](const hosts::DecryptedSshHost& host,
                                        Login& login) -> Result<void, std::string> {
        if (auto passes = require_hardware_key(choice.hardwareKeyTeamIds.value, host, login.method, false);
            !passes)
            return Fail("Failed to connect: " + passes.error());
        return {};
    };

    if (auto unchanged = require_unchanged(choice, host, route); !unchanged)
        return Fail("Failed to connect: " + unchanged.error());
    // The target's login is fetched first, although it is reached last, so its errors come before
    // those of a jump host.
    RouteCredentials credentials{TRY(host_auth_from_vault(vault, host, choice.overrideIdentityId)), {}};
    TRY(check_hardware_key(host, credentials.target));
    HopPosition position{0, static_cast<std::uint32_t>(route.size())};
    for (const auto& [id, jump_host] : route) {
        // Raised before use, so positions count from 1: two jump hosts are 1/2 and 2/2.
        ++position.index;
        auto login = host_auth_from_vault(vault, jump_host, choice.identity_for(id));
        if (!login)
            return Fail(fmt::format("Failed to connect: Jump host {}/{} \"{}\": {}", position.index,
                                    position.count, jump_host.name, login.error()));
        TRY(check_hardware_key(jump_host, *login));
        // Reads the login's method and so must come before the login is moved into the hop.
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
    // One security key anywhere on the route is enough to refuse. The message names the target
    // even when it is a jump host that needs the touch.
    if (needs_touch(logins.target) || std::ranges::any_of(logins.hops, needs_touch, &jump::Hop::login))
        return Fail(fmt::format("\"{}\" signs in with a FIDO2 security key, which needs a touch. {}",
                                target.name, advice));
    return {};
}

} // namespace velith::ssh
