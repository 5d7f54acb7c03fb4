/*
 * Works out which shares can be used now, from the access, the grants, the teams and, when there
 * is one, the host tree. `route_to` gives a host's present route, `leads_elsewhere` compares it
 * with the noted one, and `usable` gives either the share within its team's limits or the text of
 * a refusal. `routes_after` works on a copy and returns the routes to note next, so storing them
 * is up to the caller.
 */
#include "agents/policy/shares.h"

#include "agents/policy/policy.h"

#include <algorithm>

namespace velith::agents {

namespace {

// Whether two routes lead to the same machines as the same users. A user who isn't known counts as the same.
bool lead_alike(const Route& a, const Route& b) {
    // Routes of different lengths are never alike, so an added or removed stop counts as a change.
    return std::ranges::equal(a, b, [](const RouteStop& one, const RouteStop& other) {
        return one.hostname == other.hostname && one.port == other.port &&
               (!one.username || !other.username || one.username == other.username);
    });
}

void add_known_users(Route& noted, const Route& now) {
    // Both routes must have the same length, which `lead_alike` has established before the call.
    for (std::size_t i = 0; i < noted.size(); ++i)
        if (!noted[i].username)
            noted[i].username = now[i].username;
}

// The new route, but for the same user as the old one.
Route as_user_of(const Route& old, Route now) {
    // Only the last stop keeps its old user; the stops before it come from the new route. Neither
    // route may be empty.
    if (old.back().username)
        now.back().username = old.back().username;
    return now;
}

} // namespace

std::set<std::string> teams_losing_root(const TeamPolicies& before, const TeamPolicies& after) {
    const auto allows_root = [](const std::optional<Limits>& limits) {
        return !limits || limits->allows_root();
    };
    std::set<std::string> losing;
    // A team that is gone from `after` isn't listed. Missing limits allow root, so a team that
    // goes from none to limits without root is.
    for (const auto& [id, limits] : before)
        if (const auto now = after.find(id);
            now != after.end() && allows_root(limits) && !allows_root(now->second))
            losing.insert(id);
    return losing;
}

bool Shares::are_incomplete() const {
    // With nothing shared, a missing tree leaves nothing out.
    return !tree && !(access->hosts.value.empty() && grants->folders.value.empty());
}

std::optional<Route> Shares::route_to(const std::string& host_id) const {
    auto route = find_route(host_id);
    if (!route || !tree)
        return route;
    const auto host = tree->hosts.value.find(host_id);
    if (host != tree->hosts.value.end() && host->second.signsInAs)
        route->back().username = host->second.signsInAs;
    return route;
}

bool Shares::may_work_as(const std::string& user, const std::string& host_id) const {
    const auto route = route_to(host_id);
    const auto usual = route ? route->back().username : std::nullopt;
    // Without a known usual user there is nothing to compare with, so any user passes.
    return !usual || user == usual || user == find_typed_user(host_id);
}

std::optional<Resolved> Shares::resolved(const std::string& host_id) const {
    auto one = resolve(host_id, *access, *grants, tree.get());
    if (one)
        one->leads_elsewhere = leads_elsewhere(host_id);
    return one;
}

std::map<std::string, Resolved> Shares::resolved() const {
    auto all = resolve_all(*access, *grants, tree.get());
    for (auto& [id, one] : all)
        one.leads_elsewhere = leads_elsewhere(id);
    return all;
}

bool Shares::leads_elsewhere(const std::string& host_id) const {
    const auto noted = grants->routes.value.find(host_id);
    if (noted == grants->routes.value.end())
        return false;
    // Once its user is reset, the last stop is compared by hostname and port alone.
    auto now = route_to(host_id);
    // Only the window knows whether another login is remembered for the host. It tells before it names one.
    if (now && (!tree || now->back().username == find_typed_user(host_id)))
        now->back().username.reset();
    return now && !lead_alike(*now, noted->second);
}

Routes Shares::routes_after(const ConfirmedRoutes& confirmed) const {
    auto routes = grants->routes.value;
    const auto shared = resolved();
    // A host that nothing shares any more loses its route, since whoever shares it anew looks at it again.
    // Nobody does so to lift a block, so a blocked host keeps the route that the user has confirmed.
    std::erase_if(routes, [&](const auto& noted) {
        return tree && tree->hosts.value.contains(noted.first) && !shared.contains(noted.first) &&
               !grants->blockedHosts.value.contains(noted.first);
    });
    for (const auto& [id, one] : shared) {
        // A provisional share leaves the noted route as it is.
        const auto now = one.provisional ? std::nullopt : route_to(id);
        if (!now)
            continue;
        const auto& user = now->back().username;
        // `leads_elsewhere` ignores a typed user, so one that differs from the noted user gets
        // here and replaces it below.
        const bool is_typed = user && user == find_typed_user(id) && !one.leads_elsewhere;
        const auto noted = routes.find(id);
        const auto seen = confirmed.find(id);
        // The order matters: a confirmed route wins over the present one. A confirmation without a
        // route accepts new stops but not a new user: with web:22 as deploy noted and web2:22 as
        // root now, web2:22 as deploy is noted, so the user still differs. An unconfirmed change
        // leaves the old route, and the difference stays visible.
        if (seen != confirmed.end() && seen->second)
            routes[id] = *seen->second;
        else if (noted == routes.end() || is_typed)
            routes[id] = *now;
        else if (seen != confirmed.end())
            noted->second = as_user_of(noted->second, *now);
        else if (lead_alike(noted->second, *now))
            add_known_users(noted->second, *now);
    }
    return routes;
}

bool Shares::team_allows(const HostShare& share) const {
    return !share.team() || teams.contains(*share.team());
}

HostShare Shares::effective(HostShare share) const {
    // A team without an entry leaves the share uncapped here, which is why `usable` asks
    // `team_allows` first.
    const auto team = share.team() ? teams.find(*share.team()) : teams.end();
    return team == teams.end() ? share : capped(std::move(share), team->second);
}

Result<HostShare, std::string> Shares::usable(const Resolved& resolved) const {
    if (!team_allows(resolved.share))
        return Fail(team_forbids);
    if (resolved.waits())
        return Fail(unconfirmed);
    return effective(resolved.share);
}

Result<HostShare, std::string> Shares::usable(const std::string& host_id) const {
    const auto one = resolved(host_id);
    if (!one)
        return Fail(no_longer_shared);
    return usable(*one);
}

ShareMap Shares::usable() const {
    ShareMap map;
    for (const auto& [id, one] : resolved())
        if (auto share = usable(one))
            map.emplace(id, std::move(*share));
    return map;
}

} // namespace velith::agents
