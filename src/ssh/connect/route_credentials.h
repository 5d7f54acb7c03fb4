#pragma once

#include "ssh/jump/open_route.h"
#include "ssh/jump/route.h"
#include "ssh/types/host_choice.h"

namespace velith::ssh {

// Fails when the host leads elsewhere now than when somebody chose to connect to it, or a host of the route
// was changed since somebody chose a login for it: what was meant for one server never goes to another.
Result<void, std::string> require_unchanged(const HostChoice& choice, const hosts::DecryptedSshHost& host,
                                            const jump::Route& route);

struct RouteCredentials {
    Login target;
    std::vector<jump::Hop> hops;
};

// All logins of a route, before anything connects.
Result<RouteCredentials, std::string> route_credentials(vault::VaultManagerState& vault,
                                                        const HostChoice& choice,
                                                        const hosts::DecryptedSshHost& host,
                                                        const jump::Route& route);

// For unattended connections, where nobody can touch a key. The refusal names the target and ends with the
// advice.
Result<void, std::string> refuse_security_keys(const hosts::DecryptedSshHost& target,
                                               const RouteCredentials& logins, std::string_view advice);

} // namespace velith::ssh
