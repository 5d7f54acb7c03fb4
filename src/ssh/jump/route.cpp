#include "ssh/jump/route.h"

#include <algorithm>
#include <ranges>
#include <set>

namespace velith::ssh::jump {

namespace {

// What one host adds to the route.
struct Leg {
    std::optional<std::string> team_id;
    std::vector<std::string> jump_host_ids;
};

Result<RouteNode, RouteError> find(const RouteLookup& lookup, const std::string& host_id) {
    if (auto node = lookup(host_id))
        return std::move(*node);
    return Fail(RouteError::MissingJumpHost(host_id));
}

// Goes back from the target, from each host to the first of its jump hosts.
Result<std::vector<Leg>, RouteError> walk_back(const std::string& host_id, const RouteLookup& lookup) {
    auto node = TRY(find(lookup, host_id));
    const auto name = node.name;
    std::vector<Leg> legs;
    std::vector<std::string> passed{host_id};
    while (!node.jump_host_ids.empty()) {
        const auto first = node.jump_host_ids.front();
        legs.push_back({std::move(node.team_id), std::move(node.jump_host_ids)});
        if (first == host_id)
            return Fail(RouteError::ThroughItself(name));
        auto next = lookup(first);
        if (std::ranges::find(passed, first) != passed.end())
            return Fail(RouteError::RepeatedHost(next ? next->name : ""));
        if (passed.size() > MAX_JUMP_HOSTS)
            return Fail(RouteError::TooManyJumpHosts());
        if (!next)
            return Fail(RouteError::MissingJumpHost(first));
        passed.push_back(first);
        node = std::move(*next);
    }
    std::ranges::reverse(legs);
    return legs;
}

} // namespace

Result<std::vector<std::string>, RouteError> expand_route(const std::string& host_id,
                                                          const RouteLookup& lookup) {
    const auto legs = TRY(walk_back(host_id, lookup));
    std::vector<std::string> route;
    for (const auto& leg : legs)
        std::ranges::copy(leg.jump_host_ids, std::back_inserter(route));
    if (route.size() > MAX_JUMP_HOSTS)
        return Fail(RouteError::TooManyJumpHosts());

    const auto name_of = [&](const std::string& id) {
        const auto node = lookup(id);
        return node ? node->name : "";
    };
    std::set<std::string> passed;
    for (const auto& id : route) {
        if (id == host_id)
            return Fail(RouteError::ThroughItself(name_of(id)));
        if (!passed.insert(id).second)
            return Fail(RouteError::RepeatedHost(name_of(id)));
    }
    for (const auto& leg : legs)
        for (const auto& id : leg.jump_host_ids)
            if (const auto node = TRY(find(lookup, id)); leg.team_id && node.team_id != leg.team_id)
                return Fail(RouteError::OutsideTeam(node.name));
    return route;
}

Result<Route, RouteError> resolve_route(const std::unordered_map<std::string, hosts::DecryptedSshHost>& hosts,
                                        const std::string& host_id) {
    const auto lookup = [&](const std::string& id) -> std::optional<RouteNode> {
        const auto host = hosts.find(id);
        if (host == hosts.end())
            return std::nullopt;
        return RouteNode{host->second.name, host->second.jumpHostIds, host->second.teamId};
    };
    Route route;
    for (auto& id : TRY(expand_route(host_id, lookup)))
        route.emplace_back(id, hosts.at(id));
    return route;
}

std::vector<std::string> route_teams(const hosts::DecryptedSshHost& host, const Route& route) {
    std::set<std::string> teams;
    if (host.teamId)
        teams.insert(*host.teamId);
    for (const auto& [id, jump_host] : route)
        if (jump_host.teamId)
            teams.insert(*jump_host.teamId);
    return {teams.begin(), teams.end()};
}

} // namespace velith::ssh::jump
