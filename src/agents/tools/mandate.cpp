#include "agents/tools/mandate.h"

namespace velith::agents::tools {

namespace {

bool is_lowered(const HostShare& then, const HostShare& now, const AgentAction& action) {
    const auto is_free = [&](const HostShare& share) {
        return std::holds_alternative<Allow>(decide(share, action));
    };
    return is_lower(now.levels(), then.levels()) ||
           (is_free(then) && !is_free(now)); // the rule that allowed it has gone
}

Result<PreparedHost, std::string> prepare(const Mandate& mandate) {
    auto& [runtime, agent, target, action, stop, asked] = mandate;
    return runtime.bridge.ask<PreparedHost>(runtime.app(), prepare_host_event,
                                            HostQuestion{target.id, agent.key_name, target.share.levels()},
                                            runtime.timeouts.window, stop);
}

Result<Connections::Connection, std::string> open_connection(const Mandate& mandate, const Shares& before) {
    auto& [runtime, agent, target, action, stop, asked] = mandate;
    const auto prepared = prepare(mandate);
    // If the agent has lost its rights meanwhile, it is told so, even if `prepare` failed as well.
    TRY(mandate.recheck());
    if (!prepared)
        return Fail(prepared.error());
    const auto opened = AgentConnection::open(runtime.app(), target.id, agent.owner_epoch, *prepared,
                                              target.destination, runtime.clock, stop);
    if (!opened) {
        TRY(mandate.recheck());
        return opened;
    }

    // The connection is listed before the rights are checked: a change that comes after the check finds the
    // connection and closes it.
    const auto connection = runtime.connections.add(*opened);
    const auto held = mandate.recheck_opened(before, connection->teams, connection->username);
    if (held)
        return connection;
    runtime.connections.close(*opened);
    return Fail(held.error());
}

} // namespace

Result<Shares, std::string> Mandate::recheck() const {
    auto shares = TRY(runtime.still_valid(agent));
    // Before the share, which waits for a moment while the user edits the server: there would be nothing that
    // they could confirm.
    if (!target.still_leads_there(runtime.app()))
        return Fail(ssh::destination_changed);
    const auto now = TRY(shares.usable(target.id));
    // Before `is_lowered`, since a team's caps also lower the share, and the agent would be told that the
    // user did it.
    if (shares.effective(target.share) != target.share)
        return Fail("The organization of this server's team lowered what AI agents may do here while the "
                    "user was asked. Try again.");
    if (is_lowered(target.share, now, action))
        return Fail("The user lowered what AI agents may do on this server while being asked. Try again.");
    return shares;
}

Result<void, std::string> Mandate::recheck_opened(const Shares& before, const std::vector<std::string>& teams,
                                                  const std::string& user) const {
    const auto now = TRY(recheck());
    for (const auto& team : teams)
        if (before.teams.contains(team) && !now.teams.contains(team))
            return Fail(team_forbids);
    if (!now.may_work_as(user, target.id))
        return Fail(ssh::destination_changed);
    return {};
}

bool Mandate::can_connect() const {
    return present_connection() || runtime.app().window("main");
}

Result<void, std::string> Mandate::find_login() {
    if (!target.destination || target.destination->host().signed_in_as)
        return {};
    auto& login = target.destination->stops.back().signed_in_as;
    if (const auto connection = present_connection()) {
        login = connection->username;
    } else if (can_connect()) {
        const auto prepared = TRY(prepare(*this));
        if (prepared.overrideIdentityId)
            login = ssh::username_of(*runtime.app().state<vault::VaultManagerState>()->lock(),
                                     *prepared.overrideIdentityId);
    }
    return {};
}

ApprovalRequest Mandate::new_question() const {
    asked.at_all = true;
    auto request = new_request(runtime, agent, target.id, target.name);
    if (target.destination) {
        const auto& server = target.destination->host();
        request.address = ServerAddress{server.address, server.port, server.user()};
    }
    return request;
}

void Mandate::note_answer(Verdict verdict) const {
    if (verdict != Verdict::expired && verdict != Verdict::withdrawn)
        asked.answered_at = runtime.clock.since_boot();
}

std::optional<std::chrono::steady_clock::time_point> Mandate::latest_start() const {
    if (!asked.answered_at)
        return std::nullopt;
    return std::chrono::steady_clock::now() + runtime.timeouts.start -
           (runtime.clock.since_boot() - *asked.answered_at);
}

Connections::Connection Mandate::present_connection() const {
    const auto connection = runtime.connections.reusable(target.id, agent.owner_epoch);
    const bool leads_there =
        connection && target.destination && connection->destination.agrees_with(*target.destination);
    return leads_there ? connection : nullptr;
}

Result<Connections::Connection, std::string> Mandate::connection() const {
    const auto slot = runtime.connections.slot(target.id);
    const auto turn = slot->lock(stop, latest_start());
    const auto shares = TRY(recheck());
    if (!turn)
        return Fail(began_too_late);
    auto connection = present_connection();
    if (!connection) {
        runtime.connections.retire(target.id);
        connection = TRY(open_connection(*this, shares));
    }
    if (asked.at_all && (!target.destination || connection->username != target.destination->host().user()))
        return Fail(ssh::destination_changed);
    return connection;
}

Result<AgentConnection::Permit, std::string> Mandate::begin_on(AgentConnection& connection) const {
    auto permit = connection.take_permit(agent.key_id, stop, latest_start());
    TRY(recheck());
    // The clock of the waits stands still while the computer sleeps, so the time is compared once more.
    if (const auto latest = latest_start(); latest && *latest <= std::chrono::steady_clock::now())
        return Fail(began_too_late);
    return permit;
}

} // namespace velith::agents::tools
