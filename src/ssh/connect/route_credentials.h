#pragma once

#include "ssh/host_key/connect_as.h"
#include "ssh/jump/open_route.h"
#include "ssh/jump/route.h"
#include "ssh/types/destination.h"

namespace velith::ssh {

// By host id: the hosts::DecryptedSshHost::login_digest that the host had when the user typed or chose a
// login for it.
using LoginDigests = std::map<std::string, std::string>;

// The host to connect to, and the logins to use on its route.
struct HostChoice {
    std::string host_id;
    std::optional<std::string> override_identity_id; // in place of the host's own login
    ConnectAs jump_override_identity_ids;            // the same for jump hosts, by their ids
    LoginDigests login_digests;                      // of the hosts for which these logins were chosen
    std::vector<std::string> hardware_key_team_ids;  // whose hosts take security keys only
    ChosenAddresses addresses = {};
    std::optional<known_hosts::Place> former_place = {}; // see HostKeyContext
};

// The addresses of the jump hosts, then that of the host itself.
std::vector<Address> addresses_of(const hosts::DecryptedSshHost& host, const jump::Route& route);

// Fails when a host leads elsewhere now than when somebody chose to connect to it.
Result<void, std::string> require_chosen_addresses(const ChosenAddresses& chosen,
                                                   const std::vector<Address>& now);

// Fails when a host of the route was changed since somebody chose a login for it: what was meant for one
// server never goes to another.
Result<void, std::string> require_unchanged_logins(const LoginDigests& digests, const std::string& host_id,
                                                   const hosts::DecryptedSshHost& host,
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
