#include "ssh/tunnel/commands/commands.h"

#include "hosts/manager.h"
#include "ssh/connect/update_gate.h"
#include "ssh/session/manager.h"
#include "ssh/tunnel/commands/open_host.h"
#include "ssh/tunnel/commands/quit_question.h"
#include "ssh/tunnel/manager.h"
#include "utils/id.h"
#include "utils/json_set.h"
#include "utils/log.h"

#include <fmt/format.h>

namespace velith::ssh::tunnel {

namespace {

struct TunnelStartInput : HostChoice {
    std::optional<std::vector<ForwardSpec>> forwards;
    std::optional<std::string> sessionId; // the terminal with which the forwards end
    std::optional<bool> mayMove;          // false: see StartRequest::may_move
};
BOOST_DESCRIBE_STRUCT(TunnelStartInput, (HostChoice), (forwards, sessionId, mayMove))

Result<std::string, std::string> name_of(hosts::HostManagerState& hosts, const std::string& id) {
    const auto manager = hosts.lock();
    if (const auto* host = manager->find(id))
        return host->name;
    return Fail(fmt::format("SSH Host entry not loaded: {}. Call host_load first.", id));
}

Result<StartOutcome, std::string> tunnel_start(const shell::App& app, SshSessionManager& sessions,
                                               hosts::HostManagerState& hosts, TunnelManager& tunnels,
                                               const TunnelStartInput& input) {
    TRY(app.state<UpdateGate>()->allows("SSH tunnel"));
    const auto epoch = sessions.owner_epoch();
    const auto has_ended = [&] { return input.sessionId && !sessions.find(*input.sessionId); };
    if (has_ended())
        return StartOutcome{tunnels.snapshot(), {}, false};
    const auto destination = find_destination(app, input.hostEntryId);
    if (destination && input.destination && *input.destination != destination->addresses())
        return Fail(destination_changed);
    const StartRequest request{
        .host_id = input.hostEntryId,
        .host_name = TRY(name_of(hosts, input.hostEntryId)),
        .forwards = input.forwards.value_or(std::vector<ForwardSpec>()),
        .session_id = input.sessionId,
        .owner_epoch = epoch,
        .open = open_interactive(app, id::or_generate(input.connectionId), input, epoch, destination),
        .reopen = reopener(app, input, epoch),
        .destination = destination,
        .may_move = input.mayMove.value_or(true),
    };
    log::info("[Tunnel] Starting {} forward(s) on host {}", request.forwards.size(), request.host_id);
    auto outcome = TRY(tunnels.start(request));
    if (has_ended()) {
        // The terminal may have ended before there were forwards to stop with it.
        tunnels.session_ended(*input.sessionId);
        outcome.tunnels = tunnels.snapshot();
    }
    return outcome;
}

Result<std::vector<HostTunnels>, std::string> tunnel_list(TunnelManager& tunnels) {
    return tunnels.snapshot();
}

Result<void, std::string> tunnel_stop(TunnelManager& tunnels, const std::string& host_id,
                                      const std::string& forward_id) {
    tunnels.stop_forward(host_id, forward_id);
    return {};
}

Result<void, std::string> tunnel_stop_host(TunnelManager& tunnels, const std::string& host_id) {
    tunnels.stop_host(host_id);
    return {};
}

Result<bool, std::string> tunnel_confirm_close(QuitQuestion& question, const shell::Window& window) {
    return question.confirm(window);
}

} // namespace

void register_commands(shell::Commands& commands) {
    commands.add("tunnel_start", tunnel_start);
    commands.add("tunnel_list", tunnel_list);
    commands.add("tunnel_stop", tunnel_stop);
    commands.add("tunnel_stop_host", tunnel_stop_host);
    commands.add("tunnel_confirm_close", tunnel_confirm_close);
    commands.declare_event<std::vector<HostTunnels>>("tunnels-changed");
}

} // namespace velith::ssh::tunnel
