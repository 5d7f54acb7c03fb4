#pragma once

#include "agents/policy/tree.h"

#include <functional>

// A server that came into a shared folder from elsewhere, leads elsewhere than the person knows, or signs
// agents in as a user that the person hasn't allowed, is not there for agents until the person confirms it.
//
// - Whoever names it is told just that.
// - Where a server leads is the whole way to it, with its jump hosts and their users.
// - What the person edits themselves they know.
// - They allow a user by sharing or confirming the server, or by signing in for an agent.
namespace velith::agents {

inline constexpr char still_starting[] = "velith is still starting.";
inline constexpr char no_longer_shared[] = "This server is no longer shared with AI agents.";
inline constexpr char team_forbids[] = "This server's team does not allow AI agents.";
inline constexpr char unconfirmed[] =
    "The user has yet to confirm this server in velith: right-click it › AI agent.";

// The teams that allow agents, each with its caps if it has any.
using TeamPolicies = std::map<std::string, std::optional<Limits>>;

// The teams, among those in both policies, that allowed file access as root before and no longer do.
std::set<std::string> teams_losing_root(const TeamPolicies& before, const TeamPolicies& after);

// The hosts whose routes the user has confirmed, each with the route that the user saw. Without one, the user
// has edited the route, and confirms the present one by that, but no other user.
using ConfirmedRoutes = std::map<std::string, std::optional<Route>>;

// All that decides what agents may do, as it stood at one moment for one account. It is cheap to copy.
struct Shares {
    std::uint64_t epoch = 0;
    std::shared_ptr<const AgentAccess> access;
    std::shared_ptr<const AgentGrants> grants;
    std::shared_ptr<const Tree> tree; // null until the window has sent it
    TeamPolicies teams;
    // Where a host's records lead now. Nothing for one that isn't loaded.
    std::function<std::optional<Route>(const std::string& host_id)> find_route = [](auto&) {
        return std::nullopt;
    };
    // The user whose login somebody has typed for agents on a host. By that they let agents work as that
    // user.
    std::function<std::optional<std::string>(const std::string& host_id)> find_typed_user = [](auto&) {
        return std::nullopt;
    };

    // Whether the window has yet to tell of the hosts and folders. It does so a moment after the start, if
    // anything is shared.
    bool are_incomplete() const;

    // Where a host leads now, and as whom agents sign in there.
    std::optional<Route> route_to(const std::string& host_id) const;
    // Whether agents may work as a user on a host: as its usual one, or as one that somebody has let them be.
    bool may_work_as(const std::string& user, const std::string& host_id) const;

    std::optional<Resolved> resolved(const std::string& host_id) const;
    std::map<std::string, Resolved> resolved() const;

    // A share of a team's host counts only while the team allows agents.
    bool team_allows(const HostShare& share) const;
    // The share, lowered to its team's caps.
    HostShare effective(HostShare share) const;

    // What agents may do on a host, or why they can't use it now, as they are told it.
    Result<HostShare, std::string> usable(const Resolved& resolved) const;
    Result<HostShare, std::string> usable(const std::string& host_id) const;
    // The same for all hosts that agents can use now.
    ShareMap usable() const;

    // The routes to store for the shared hosts when the user has confirmed the given ones. A host without a
    // stored route counts as confirmed, unless the user doesn't know yet that it is shared.
    Routes routes_after(const ConfirmedRoutes& confirmed) const;

  private:
    bool leads_elsewhere(const std::string& host_id) const;
};

} // namespace velith::agents
