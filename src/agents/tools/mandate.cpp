#include "agents/tools/mandate.h"

#include "agents/runtime/asking.h"

namespace velith::agents::tools {

namespace {

bool is_lowered(const HostShare& then, const HostShare& now, const AgentAction& action) {
    const auto is_free = [&](const HostShare& share) {
        return std::holds_alternative<Allow>(decide(share, action));
    };
    return now.commands < then.commands || now.files < then.files ||
           (then.levels().allows_root() && !now.levels().allows_root()) ||
           (is_free(then) && !is_free(now)); // the rule that allowed it has gone
}

std::optional<std::string> no_longer_held(const Shares& shares, const HostShare& then, const HostShare& now) {
    if (!shares.share_active(then) || !shares.share_active(now))
        return team_forbids;
    if (shares.effective_share(then) != then)
        return "The organization of this server's team lowered what AI agents may do here while the user was "
               "asked. Try again.";
    return std::nullopt;
}

Result<Connections::Connection, std::string> open_connection(const Mandate& mandate, const Shares& before) {
    auto& [runtime, agent, target, action, stop, has_asked] = mandate;
    const auto prepared = TRY(runtime.bridge.ask<PreparedHost>(
        runtime.app(), prepare_host_event,
        HostQuestion{target.id, agent.key_name, levels_on(before, target.id)}, runtime.timeouts.window,
        stop));
    TRY(mandate.recheck());
    const auto opened = AgentConnection::open(runtime.app(), target.id, agent.owner_epoch, prepared,
                                              target.destination, runtime.clock, stop);
    if (!opened) {
        TRY(mandate.recheck()); // "cancelled" says less than why
        return opened;
    }

    // In this order: a change that the check doesn't see yet finds the connection, and closes it.
    const auto connection = runtime.connections.add(*opened);
    const auto held = mandate.recheck_route(before, connection->teams);
    if (held)
        return connection;
    runtime.connections.close(*opened);
    return Fail(held.error());
}

} // namespace

Result<Shares, Lapse> Mandate::recheck() const {
    auto shares = runtime.still_valid(agent);
    if (!shares)
        return Fail(Lapse{shares.error(), true});
    const auto now = shares->effective_on(target.id);
    if (!now)
        return Fail(Lapse{no_longer_shared});
    if (auto text = no_longer_held(*shares, target.share, *now)) // a team's caps lower the user's share too
        return Fail(Lapse{std::move(*text)});
    if (is_lowered(target.share, *now, action))
        return Fail(
            Lapse{"The user lowered what AI agents may do on this server while being asked. Try again."});
    if (!target.still_leads_there(runtime.app()))
        return Fail(Lapse{ssh::destination_changed});
    return std::move(*shares);
}

Result<void, std::string> Mandate::recheck_route(const Shares& before,
                                                 const std::vector<std::string>& teams) const {
    const auto now = TRY(recheck());
    for (const auto& team : teams)
        if (before.teams.contains(team) && !now.teams.contains(team))
            return Fail(team_forbids);
    return {};
}

ApprovalRequest Mandate::new_question() const {
    has_asked = true;
    auto request = new_request(runtime, agent, target.id, target.name);
    if (target.destination) {
        const auto& server = target.destination->host();
        request.address = ServerAddress{server.address, server.port, server.user()};
    }
    return request;
}

Result<Connections::Connection, std::string> Mandate::connection() const {
    const auto slot = runtime.connections.slot(target.id);
    const auto turn = slot->lock();
    const auto shares = TRY(recheck());
    if (const auto connection = runtime.connections.reusable(target.id, agent.owner_epoch)) {
        if (target.destination && connection->destination.agrees_with(*target.destination))
            return connection;
        runtime.connections.retire(target.id);
    }
    return open_connection(*this, shares);
}

Result<AgentConnection::Permit, std::string> Mandate::begin_on(AgentConnection& connection) const {
    auto permit = connection.take_permit(stop);
    TRY(recheck());
    return permit;
}

Limits levels_on(const Shares& shares, const std::string& host_id) {
    return shares.effective_on(host_id).value_or(HostShare()).levels();
}

} // namespace velith::agents::tools
