#include "ssh/tunnel/host_tunnel.h"

#include <algorithm>

namespace velith::ssh::tunnel {

using namespace std::chrono_literals;

std::shared_ptr<SshConnection> HostTunnel::Inner::live() const {
    return connection && connection->host->is_running() ? connection->host : nullptr;
}

void HostTunnel::Inner::set_state(TunnelState new_state, std::optional<std::string> new_error) {
    state = new_state;
    error = std::move(new_error);
}

HostTunnels HostTunnel::snapshot() {
    const auto now = inner.lock();
    HostTunnels status{id, now->name, now->state, now->error, {}};
    for (const auto& [spec, sessions, requests, error, use, listening] : now->running)
        status.forwards.push_back({spec.id, spec.name, spec.localPort, spec.targetHost, spec.targetPort,
                                   sessions.has_value(), error});
    return status;
}

std::shared_ptr<SshConnection> HostTunnel::usable_connection(const std::stop_token& stop) {
    auto now = inner.lock();
    if (auto connection = now->live())
        return connection;
    if (now->state == TunnelState::lost)
        return nullptr;
    std::shared_ptr<SshConnection> found;
    inner.wait(now, stop, std::chrono::steady_clock::now() + 15s,
               [&](const Inner& inner) { return (found = inner.live()) != nullptr; });
    return found;
}

bool HostTunnel::add(RunningForward forward) {
    const auto now = inner.lock();
    if (end_.stop_requested())
        return false;
    now->running.push_back(std::move(forward));
    return true;
}

RunningForwards HostTunnel::take(const std::function<bool(RunningForward&)>& fits) {
    RunningForwards taken, kept;
    const auto now = inner.lock();
    for (auto& forward : now->running)
        (fits(forward) ? taken : kept).push_back(std::move(forward));
    now->running = std::move(kept);
    return taken;
}

bool HostTunnel::note_forward_error(const std::string& forward_id, const std::optional<std::string>& error) {
    const auto now = inner.lock();
    const auto found = std::ranges::find(now->running, forward_id,
                                         [](const RunningForward& forward) { return forward.spec.id; });
    if (found == now->running.end() || found->error == error)
        return false;
    found->error = error;
    return true;
}

RunningForwards HostTunnel::shut_down() {
    end_.request_stop();
    std::unique_ptr<jump::HostConnection> connection;
    const auto now = inner.lock();
    connection.swap(now->connection);
    return std::exchange(now->running, {});
}

} // namespace velith::ssh::tunnel
