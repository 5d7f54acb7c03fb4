// How the account's settings for agents change, and what each change takes from the agents at once.
#include "agents/policy/policy.h"
#include "agents/runtime/runtime.h"
#include "hosts/manager.h"
#include "key_manager/stale_owner.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::agents {

using Done = Result<void, std::string>;

Done AgentsRuntime::update_access(const SignedIn& who, const std::function<Done(AgentAccess&)>& change) {
    TRY(with_account(who, [&](Account& account) -> Done {
        auto access = *account.access();
        // The change works on a copy, so if it or the save fails, the account keeps its old
        // settings and the server isn't touched.
        TRY(change(access));
        return account.save(std::move(access));
    }));
    apply();
    emit_changed();
    return {};
}

// The change may run several times, each time on a fresh copy of the grants, so it must not pile
// up results outside. The routes are then derived from the changed grants, and only after the save
// do agents lose what is no longer shared.
Done AgentsRuntime::update_grants(const SignedIn& who,
                                  const std::function<void(AgentGrants&, const Shares&)>& change,
                                  const ConfirmedRoutes& confirmed) {
    Shares before, after;
    // The new grants are worked out before the records are locked, since that locks the hosts. If something
    // else has changed the records meanwhile, it begins anew.
    for (bool is_saved = false; !is_saved;) {
        after = before = TRY(shares(who));
        auto grants = *before.grants;
        change(grants, before);
        after.grants = std::make_shared<AgentGrants>(grants);
        grants.routes = {after.routes_after(confirmed)};
        is_saved = TRY(with_account(who, [&](Account& account) -> Result<bool, std::string> {
            const auto now = shares_of(who, account);
            // These compare pointers, not contents. `before` keeps its records alive, so an equal
            // pointer means the same record, and a replacement in between is noticed.
            if (now.access != before.access || now.grants != before.grants || now.tree != before.tree)
                return false;
            if (grants != *before.grants)
                TRY(account.save(std::move(grants)));
            after.grants = account.grants();
            return true;
        }));
    }
    // `save` installs a new record, so the pointers differ exactly when something was saved.
    if (after.grants != before.grants) {
        settle(before.usable(), after.usable());
        emit_changed();
    }
    for (const auto& [id, seen] : confirmed)
        if (const auto one = seen ? after.resolved(id) : std::nullopt; one && one->leads_elsewhere)
            return Fail(
                "This server's address, login or jump hosts were changed again meanwhile. Look at them "
                "once more.");
    return {};
}

Done AgentsRuntime::set_tree(const SignedIn& who, Tree tree) {
    Shares before, after;
    Done saved;
    TRY(with_account(who, [&](Account& account) -> Done {
        after = before = shares_of(who, account);
        after.tree = std::make_shared<Tree>(std::move(tree));
        // Another account may have signed in since `who` was read; its record must not get this
        // tree.
        if (const auto present = sign_in_.lock(); present->epoch == who.epoch)
            present->tree = after.tree;
        if (auto grants = follow_tree(*before.grants, *after.tree); grants != *before.grants)
            saved = account.save(std::move(grants));
        after.grants = account.grants();
        return {};
    }));
    // This goes on even if the grants couldn't be saved, since agents must lose a host that was moved out of
    // a shared folder.
    const auto shared_before = before.usable(), shared_after = after.usable();
    settle(shared_before, shared_after);
    if (!before.tree || shared_before != shared_after || before.grants != after.grants)
        emit_changed();
    TRY(saved);
    // The empty change has a use: this pass derives the routes anew for the new tree and saves
    // them if they differ.
    return update_grants(who, [](auto&, auto&) {});
}

// Whether the host or a jump host on the way to it is this record, or signs in with it.
static bool leads_through(const shell::App& app, const std::string& host_id, const std::string& record_id) {
    const auto hosts = app.state<hosts::HostManagerState>()->lock();
    auto stops = ssh::jump::resolve_route(hosts->hosts(), host_id).value_or(ssh::jump::Route());
    // The host itself joins the stops, so that its own id and identity are checked too. If the
    // route can't be resolved, the host is all that is checked.
    if (const auto* host = hosts->find(host_id))
        stops.emplace_back(host_id, *host);
    return std::ranges::any_of(stops, [&](const auto& stop) {
        return stop.first == record_id || stop.second.identityId == record_id;
    });
}

Result<std::vector<std::string>, std::string> AgentsRuntime::hosts_through(const SignedIn& who,
                                                                           const std::string& record_id) {
    std::vector<std::string> ids;
    for (const auto& [id, one] : TRY(shares(who)).resolved())
        if (!one.waits() && leads_through(app(), id, record_id))
            ids.push_back(id);
    return ids;
}

Result<std::vector<std::string>, std::string> AgentsRuntime::newly_waiting(const SignedIn& who) {
    std::vector<std::string> news;
    TRY(update_grants(who, [&](AgentGrants& grants, const Shares& now) {
        // A repeated pass starts from nothing. `toldOf` is rebuilt from the hosts that wait now:
        // with {a, b} told and {b, c} waiting it becomes {b, c}, and only c is news. Since a is
        // dropped, it is reported again if it waits later.
        news.clear();
        auto told = std::exchange(grants.toldOf.value, {});
        for (const auto& [id, one] : now.resolved())
            if (one.waits() && now.team_allows(one.share)) {
                grants.toldOf.value.insert(id);
                if (!told.contains(id))
                    news.push_back(id);
            }
    }));
    return news;
}

void AgentsRuntime::settle(const ShareMap& before, const ShareMap& after) {
    for (const auto& id : changed_hosts(before, after)) {
        const auto now = after.find(id);
        // A host that moved to another team counts as gone, even if it is still shared: its
        // connections close, and its agents' terminals and typed logins go, rather than carrying
        // over to the new team.
        const bool has_left = now == after.end() || before.at(id).team() != now->second.team();
        follow_share(id, &before.at(id), has_left ? nullptr : &now->second);
        if (has_left)
            release_host(id);
    }
    withdraw_idle_questions();
}

void AgentsRuntime::release_host(const std::string& host_id) {
    app().state<vault::VaultManagerState>()->lock()->forget_logins(
        [&](const vault::TypedLogin& login) { return login.isForAgents && login.hostId == host_id; });
    if (terminals.release([&](const AgentTerminal& one) { return one.host_id == host_id; }) > 0)
        emit_changed();
}

void AgentsRuntime::withdraw_idle_questions() {
    const auto who = signed_in();
    const auto now = who ? shares(*who) : Result<Shares, std::string>(Fail(who.error()));
    if (!now)
        return;
    std::set<std::string> idle;
    for (const auto& asked : approvals.open_requests()) {
        const auto share = now->usable(asked.hostId);
        if (!share || (asked.kind == ApprovalKind::sudo_password && !share->levels().allows_root()) ||
            (asked.terminalId && !terminals.is_an_agents(*asked.terminalId)))
            idle.insert(asked.id);
    }
    // The ids are collected beforehand because this test runs while the questions are locked; here
    // it only looks into a set.
    emit_resolved(approvals.withdraw([&](const auto& asked) { return idle.contains(asked.id); }));
}

void AgentsRuntime::follow_share(const std::string& host_id, const HostShare* before,
                                 const HostShare* after) {
    // A change that takes nothing away only retires the connections. If a side is missing or
    // rights shrink, they are closed and the host's open password questions end, since the answer
    // could serve a right that is gone.
    if (before && after && !takes_away(*before, *after))
        return connections.retire(host_id);
    connections.close_host(host_id);
    emit_resolved(approvals.withdraw([&](const ApprovalRequest& asked) {
        return asked.kind == ApprovalKind::sudo_password && asked.hostId == host_id;
    }));
}

Done AgentsRuntime::set_team_policy(const SignedIn& who, TeamPolicies teams) {
    auto present = sign_in_.lock();
    if (present->epoch != who.epoch)
        return Fail(key_manager::StaleOwner());
    // The old policies are kept for comparison: with teams a and b before and only b now, `gone`
    // is {a}. A team that stays but loses root is handled apart, below.
    const auto before = std::exchange(present->teams, teams);
    present.unlock();

    std::set<std::string> gone;
    for (const auto& [id, limits] : before)
        if (!teams.contains(id))
            gone.insert(id);
    connections.close_teams(gone);
    terminals.release([&](const AgentTerminal& terminal) {
        return std::ranges::any_of(terminal.teams, [&](const auto& team) { return gone.contains(team); });
    });
    connections.drop_root_teams(teams_losing_root(before, teams));
    withdraw_idle_questions();
    emit_changed();
    return {};
}

void AgentsRuntime::Server::stop() {
    listener = {};
    port.reset();
    listen_error.reset();
}

void AgentsRuntime::apply() {
    if (!is_attached_)
        return;
    const auto [epoch, user_id] = read_key_manager();
    // The settings are read under the server's lock. So if two changes come at once, the server ends up as
    // the later one says.
    const auto server = server_.lock();
    // `reset_for_owner` gives the server its epoch. While that differs from the key manager's, the
    // change of account isn't complete here, and the server is left alone.
    if (server->epoch != epoch)
        return;
    // The port stays empty when nobody is signed in, the shares can't be read or agents are
    // switched off, and each of these ends all agents' work below.
    std::optional<std::uint16_t> port;
    if (user_id)
        if (const auto now = shares({epoch, *user_id}); now && now->access->enabled)
            port = now->access->port;

    if (server->port && server->port != port) {
        server->stop();
        log::info("[Agents] Agent server stopped");
    }
    // This is needed even if no server was running: when the port was changed to one that is taken, the
    // server stopped, but agents kept their terminals and connections.
    if (!port) {
        server->listen_error.reset();
        return wind_down(std::nullopt);
    }
    // The server already runs on the wanted port. After a change from 5000 to 5001, the stop above
    // has cleared the port, so the code goes on and listens anew.
    if (server->port)
        return;
    auto listener = mcp::serve_http(*port, endpoint_(*port));
    if (!listener) {
        server->listen_error = fmt::format("Port {} on 127.0.0.1 is taken ({}). Pick another port.", *port,
                                           listener.error().text);
        return log::warn("[Agents] Agent server could not start: {}", *server->listen_error);
    }
    *server = {epoch, port, std::move(*listener)};
    log::info("[Agents] Agent server listening on 127.0.0.1:{}", *port);
}

void AgentsRuntime::wind_down(const std::optional<std::string>& key_id) {
    const auto is_ended = [&](const std::string& agent_id) { return !key_id || agent_id == key_id; };
    emit_resolved(approvals.withdraw([&](const auto& asked) { return is_ended(asked.agentId); }));
    stop_work(key_id);
    terminals.release([&](const AgentTerminal& terminal) { return is_ended(terminal.agent_id); });
    // Connections are closed only when all agents end; when a single key ends, they stay open.
    if (!key_id)
        connections.close_all();
}

void AgentsRuntime::stop_work(const std::optional<std::string>& key_id) {
    auto present = sign_in_.lock();
    Work ended;
    if (!key_id)
        ended.swap(present->work);
    else if (auto own = present->work.extract(*key_id))
        ended.insert(std::move(own));
    // The stop is requested without the lock, since stop callbacks run inside `request_stop` and
    // could need the lock themselves.
    present.unlock();
    for (auto& [id, source] : ended)
        source.request_stop();
}

void AgentsRuntime::reset_for_owner(std::uint64_t epoch) {
    {
        // The server goes first, so that it takes no new requests while the rest is cleared. The
        // new epoch lets a later `apply` start it for the new account.
        const auto server = server_.lock();
        if (server->port)
            log::info("[Agents] Agent server stopped: the signed-in account changed");
        server->stop();
        server->epoch = epoch;
    }
    // The fresh record also drops the old account's tree and team policies. The old work is moved
    // out here, as `stop_work` would find only the new record and couldn't stop it.
    auto work = std::exchange(*sign_in_.lock(), SignIn{epoch}).work;
    {
        const auto slot = account_.lock();
        slot->epoch = epoch;
        slot->account.reset();
    }
    if (is_attached_)
        notices.reset_for_owner(*app_, epoch);
    emit_resolved(approvals.reset_for_owner(epoch));
    for (auto& [id, source] : work)
        source.request_stop();
    wind_down(std::nullopt);
    bridge.cancel_all();
    requests.clear();
    emit_changed();
}

} // namespace velith::agents
