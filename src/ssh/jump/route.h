#pragma once

#include "error/described.h"
#include "hosts/types.h"
#include "utils/result.h"

#include <functional>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

// The way to a host through its jump hosts.
namespace velith::ssh::jump {

inline constexpr std::size_t MAX_JUMP_HOSTS = 8;

#define VELITH_ROUTE_ERRORS(TEXT, BARE, OWN)                                                                 \
    TEXT(                                                                                                    \
        MissingJumpHost,                                                                                     \
        "A jump host of this host is not available here (it may have been deleted, or be in a workspace or " \
        "team that is not open). Edit the host and choose its jump hosts again. [{}]",                       \
        "")                                                                                                  \
    TEXT(RepeatedHost,                                                                                       \
         "The route would go through \"{}\" twice. Check the jump hosts of this host and of its first jump " \
         "host.",                                                                                            \
         "")                                                                                                 \
    TEXT(ThroughItself, "\"{}\" would be connected through itself. Check its jump hosts.", "")               \
    BARE(TooManyJumpHosts, "The route has more than 8 jump hosts.", "")                                      \
    TEXT(OutsideTeam,                                                                                        \
         "Jump host \"{}\" is not in the team of the host that names it. A team host can only be connected " \
         "through hosts of the same team.",                                                                  \
         "")

class RouteError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(RouteError, VELITH_ROUTE_ERRORS)
};

struct RouteNode {
    std::string name;
    std::vector<std::string> jump_host_ids;
    std::optional<std::string> team_id;
};

using RouteLookup = std::function<std::optional<RouteNode>(const std::string& host_id)>;

// The ids of the jump hosts, the one nearest to this computer first. Only the first jump host that a host
// names is itself reached through its own jump hosts.
Result<std::vector<std::string>, RouteError> expand_route(const std::string& host_id,
                                                          const RouteLookup& lookup);

using Route = std::vector<std::pair<std::string, hosts::DecryptedSshHost>>;

// The same route, with copies of the hosts' records.
Result<Route, RouteError> resolve_route(const std::unordered_map<std::string, hosts::DecryptedSshHost>& hosts,
                                        const std::string& host_id);

// The teams that a host and its jump hosts belong to, sorted, each once.
std::vector<std::string> route_teams(const hosts::DecryptedSshHost& host, const Route& route);

} // namespace velith::ssh::jump
