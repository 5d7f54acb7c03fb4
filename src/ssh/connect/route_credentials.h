#pragma once

#include "ssh/host_key/connect_as.h"
#include "ssh/jump/open_route.h"
#include "ssh/jump/route.h"

namespace velith::ssh {

// Which host somebody wants, and with whose logins.
struct HostChoice {
    std::string host_id;
    std::optional<std::string> override_identity_id; // in place of the host's own login
    ConnectAs jump_override_identity_ids;            // the same for jump hosts, by their ids
    std::vector<std::string> hardware_key_team_ids;  // whose hosts take security keys only
};

struct RouteCredentials {
    Login target;
    std::vector<jump::Hop> hops;
};

// All logins of a route, before anything connects.
Result<RouteCredentials, std::string> route_credentials(vault::VaultManagerState& vault,
                                                        const HostChoice& choice,
                                                        const hosts::DecryptedSshHost& host,
                                                        const jump::Route& route);

} // namespace velith::ssh
