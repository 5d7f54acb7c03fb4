#include "agents/commands/commands.h"
#include "agents/policy/policy.h"
#include "agents/policy/share_checks.h"
#include "agents/runtime/runtime.h"

// The commands that share hosts and folders with agents, and those by which the window tells what it knows of
// hosts, folders and teams.
namespace velith::agents {

namespace {

using Done = Result<void, std::string>;
using State = Result<AgentsSnapshot, Refusal>;

// Stores or removes a host's share.
Done store_share(AgentsRuntime& runtime, const SignedIn& who, const std::string& host_id,
                 const std::optional<HostShare>& share) {
    const auto before = TRY(runtime.shares(who)).resolved(host_id);
    TRY(runtime.update_access(who, [&](AgentAccess& access) -> Done {
        if (share)
            access.hosts.value.insert_or_assign(host_id, *share);
        else
            access.hosts.value.erase(host_id);
        return {};
    }));
    const auto after = TRY(runtime.shares(who)).resolved(host_id);
    runtime.follow_share(host_id, before ? &before->share : nullptr, after ? &after->share : nullptr);
    if (!after)
        runtime.release_host(host_id);
    runtime.withdraw_idle_questions();
    return {};
}

// `route` is what the user was told of a host that leads elsewhere than they know.
State agents_set_host_share(AgentsRuntime& runtime, const std::string& host_id,
                            std::optional<HostShareInput> input, std::optional<Route> route) {
    const auto share = input ? std::optional(TRY(checked_share(std::move(*input)))) : std::nullopt;
    const auto who = TRY(runtime.signed_in());
    TRY(store_share(runtime, who, host_id, share));
    const auto unblock = [&](AgentGrants& grants, const Shares&) {
        if (share)
            grants.blockedHosts.value.erase(host_id);
    };
    TRY(runtime.update_grants(who, unblock,
                              route ? ConfirmedRoutes{{host_id, std::move(route)}} : ConfirmedRoutes()));
    return runtime.snapshot();
}

// The host is blocked before its own share is removed: in between, its folder's grant would apply.
State agents_set_host_blocked(AgentsRuntime& runtime, const std::string& host_id, bool blocked) {
    const auto who = TRY(runtime.signed_in());
    TRY(runtime.update_grants(who, [&](AgentGrants& grants, const Shares&) {
        if (blocked)
            grants.blockedHosts.value.insert(host_id);
        else
            grants.blockedHosts.value.erase(host_id);
    }));
    if (blocked && TRY(runtime.shares(who)).access->hosts.value.contains(host_id))
        TRY(store_share(runtime, who, host_id, std::nullopt));
    return runtime.snapshot();
}

State agents_set_folder_grant(AgentsRuntime& runtime, const std::string& folder_id,
                              std::optional<FolderGrantInput> input) {
    const auto grant = input ? std::optional(TRY(checked_folder_grant(std::move(*input)))) : std::nullopt;
    const auto who = TRY(runtime.signed_in());
    TRY(runtime.update_grants(who, [&](AgentGrants& grants, const Shares& before) {
        apply_folder_grant(grants, before.tree.get(), folder_id, grant);
    }));
    return runtime.snapshot();
}

Result<void, Refusal> agents_set_tree(AgentsRuntime& runtime, Tree tree) {
    return runtime.set_tree(TRY(runtime.signed_in()), std::move(tree));
}

// `route` is what the user was told of the only host, when they were asked about it. Without it, the user has
// made the hosts in a shared folder or moved them there.
Result<std::vector<std::string>, Refusal> agents_acknowledge_hosts(AgentsRuntime& runtime,
                                                                   const std::vector<std::string>& host_ids,
                                                                   const std::optional<Route>& route) {
    ConfirmedRoutes confirmed;
    if (route)
        for (const auto& id : host_ids)
            confirmed.emplace(id, route);
    std::vector<std::string> added;
    const auto note = [&](AgentGrants& grants, const Shares& before) {
        if (before.tree)
            added = acknowledge(grants, *before.access, *before.tree, host_ids);
    };
    TRY(runtime.update_grants(TRY(runtime.signed_in()), note, confirmed));
    return added;
}

// The window calls this before and the next one after the user edits a host or an identity: where the edit
// leads, they know.
Result<std::vector<std::string>, Refusal> agents_hosts_through(AgentsRuntime& runtime,
                                                               const std::string& record_id) {
    return runtime.hosts_through(TRY(runtime.signed_in()), record_id);
}

Result<void, Refusal> agents_confirm_edit(AgentsRuntime& runtime, const std::vector<std::string>& host_ids) {
    ConfirmedRoutes confirmed;
    for (const auto& id : host_ids)
        confirmed.emplace(id, std::nullopt);
    return runtime.update_grants(TRY(runtime.signed_in()), [](auto&, auto&) {}, confirmed);
}

Result<std::vector<std::string>, Refusal> agents_newly_waiting(AgentsRuntime& runtime) {
    return runtime.newly_waiting(TRY(runtime.signed_in()));
}

Result<void, Refusal> agents_update_labels(AgentsRuntime& runtime,
                                           const std::map<std::string, HostLabel>& labels) {
    const auto who = TRY(runtime.signed_in());
    const auto before = TRY(runtime.shares(who));
    if (std::ranges::all_of(before.access->hosts.value, [&](const auto& host) {
            return !labels.contains(host.first) || labels.at(host.first) == host.second.label.value;
        }))
        return {};
    std::vector<std::string> moved; // hosts that went to another team, whose policy counts from now on
    TRY(runtime.update_access(who, [&](AgentAccess& access) -> Done {
        auto& hosts = access.hosts.value;
        for (const auto& [id, label] : labels) {
            const auto host = hosts.find(id);
            if (host == hosts.end())
                continue;
            auto& share = host->second;
            if (label.teamId != share.team()) {
                moved.push_back(id);
                // The earlier team's limits end with the move, which mustn't give agents more rights.
                if (!before.team_allows(share)) {
                    hosts.erase(host);
                    continue;
                }
                share = before.effective(share);
            }
            share.label = label;
        }
        return {};
    }));
    for (const auto& id : moved) {
        runtime.connections.close_host(id);
        runtime.release_host(id);
    }
    runtime.withdraw_idle_questions();
    return {};
}

Result<void, Refusal> agents_set_team_policy(AgentsRuntime& runtime,
                                             const std::vector<TeamAgentPolicy>& teams) {
    TeamPolicies policies;
    for (const auto& [id, limits] : teams)
        policies.insert_or_assign(id, limits);
    return runtime.set_team_policy(TRY(runtime.signed_in()), std::move(policies));
}

Result<std::string, Refusal> agents_normalize_rule(const std::string& rule) {
    return normalize_rule(rule);
}

} // namespace

void register_share_commands(shell::Commands& commands) {
    commands.add("agents_set_host_share", agents_set_host_share);
    commands.add("agents_set_host_blocked", agents_set_host_blocked);
    commands.add("agents_set_folder_grant", agents_set_folder_grant);
    commands.add("agents_set_tree", agents_set_tree);
    commands.add("agents_acknowledge_hosts", agents_acknowledge_hosts);
    commands.add("agents_hosts_through", agents_hosts_through);
    commands.add("agents_confirm_edit", agents_confirm_edit);
    commands.add("agents_newly_waiting", agents_newly_waiting);
    commands.add("agents_update_labels", agents_update_labels);
    commands.add("agents_set_team_policy", agents_set_team_policy);
    commands.add("agents_normalize_rule", agents_normalize_rule);
}

} // namespace velith::agents
