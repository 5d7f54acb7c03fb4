#pragma once

#include "agents/policy/tree.h"

#include <functional>

namespace velith::agents {

// The teams that allow agents, each with its caps if it has any.
using TeamPolicies = std::map<std::string, std::optional<Limits>>;

// The teams, among those in both policies, that allowed file access as root before and no longer do.
std::set<std::string> teams_losing_root(const TeamPolicies& before, const TeamPolicies& after);

// The hosts whose routes the user has confirmed, each with the route that the user saw. Without one, the user
// has changed the route on this device, and confirms the present one by that. But what agents may do as one
// user they may do as another only once the user has seen that.
using ConfirmedRoutes = std::map<std::string, std::optional<Route>>;

// All that decides what agents may do, as it stood at one moment for one account. It is cheap to copy.
struct Shares {
    std::uint64_t epoch = 0;
    std::shared_ptr<const AgentAccess> access;
    std::shared_ptr<const AgentGrants> grants;
    std::shared_ptr<const Tree> tree; // null until the window has sent it
    TeamPolicies teams;
    // Where a host's records lead now. Nothing for one that isn't loaded.
    std::function<std::optional<Route>(const std::string& host_id)> find_route = {};

    // Where a host leads now, and as whom agents sign in there.
    std::optional<Route> route_to(const std::string& host_id) const;
    // As whom agents sign in to a host now. Nothing while that isn't known.
    std::optional<std::string> usual_user_on(const std::string& host_id) const;

    std::optional<Resolved> resolved(const std::string& host_id) const;
    std::map<std::string, Resolved> resolved() const;

    // A share of a team's host counts only while the team allows agents.
    bool share_active(const HostShare& share) const;
    // The share, lowered to its team's caps.
    HostShare effective_share(HostShare share) const;
    // These three also lower the share, to asking before each command and to no files, while the user doesn't
    // know yet that a folder's grant shares the host, or where the host leads now. They don't check
    // `share_active`.
    HostShare effective(const Resolved& resolved) const;
    std::optional<HostShare> effective_on(const std::string& host_id) const;
    ShareMap effective_map() const;

    // Where the shared hosts lead now. Leaves out those of which the user doesn't know yet that they are
    // shared.
    Routes present_routes() const;
    // The routes to store for the shared hosts when these are the present ones and the user has confirmed the
    // given ones. A host without a stored route counts as confirmed.
    Routes routes_after(const Routes& present, const ConfirmedRoutes& confirmed) const;

  private:
    bool leads_elsewhere(const std::string& host_id) const;
};

} // namespace velith::agents
