#include "ssh/tunnel/manager.h"

#include "utils/log.h"

#include <algorithm>

namespace velith::ssh::tunnel {

std::vector<TunnelManager::Host> TunnelManager::hosts() {
    return registry_.lock()->hosts;
}

TunnelManager::Host TunnelManager::find(const std::string& host_id) {
    const auto registry = registry_.lock();
    const auto found = std::ranges::find(registry->hosts, host_id, [](const Host& host) { return host->id; });
    return found == registry->hosts.end() ? nullptr : *found;
}

std::vector<HostTunnels> TunnelManager::snapshot() {
    std::vector<HostTunnels> all;
    for (const auto& host : hosts())
        all.push_back(host->snapshot());
    return all;
}

std::size_t TunnelManager::forward_count() {
    std::size_t count = 0;
    for (const auto& host : hosts())
        count += host->inner.lock()->running.size();
    return count;
}

RunningForwards TunnelManager::remove(const Host& host) {
    std::erase(registry_.lock()->hosts, host);
    return host->shut_down();
}

void TunnelManager::remove_if_empty(const Host& host) {
    if (host->inner.lock()->running.empty())
        remove(host);
}

void TunnelManager::stop_forward(const std::string& host_id, const std::string& forward_id) {
    const auto turn = changing_.lock(tasks::program_end());
    const auto host = find(host_id);
    if (!turn || !host)
        return;
    host->take([&](const RunningForward& forward) { return forward.spec.id == forward_id; });
    remove_if_empty(host);
    announce();
}

// Doesn't wait for a start request that is under way: the request ends with its host.
void TunnelManager::stop_host(const std::string& host_id) {
    if (const auto host = find(host_id)) {
        remove(host);
        announce();
    }
}

void TunnelManager::session_ended(const std::string& session_id) {
    bool has_changed = false;
    for (const auto& host : hosts())
        for (auto& forward : host->inner.lock()->running)
            has_changed |= forward.sessions && forward.sessions->erase(session_id) > 0;
    if (has_changed)
        end_abandoned();
}

void TunnelManager::end_abandoned() {
    const auto turn = changing_.lock(tasks::program_end());
    if (!turn)
        return;
    bool has_changed = false;
    for (const auto& host : hosts()) {
        const auto stopped = host->take([](const RunningForward& forward) {
            return forward.sessions && forward.sessions->empty() && forward.use.use_count() == 1;
        });
        if (stopped.empty())
            continue;
        log::info("[Tunnel] {} forward(s) of host {} stopped with their last terminal session",
                  stopped.size(), host->id);
        remove_if_empty(host);
        has_changed = true;
    }
    if (has_changed)
        announce();
}

void TunnelManager::reset_for_owner(std::uint64_t epoch) {
    std::vector<Host> previous;
    {
        const auto registry = registry_.lock();
        registry->owner_epoch = epoch;
        previous.swap(registry->hosts);
    }
    if (previous.empty())
        return;
    log::info("[Tunnel] Closing the tunnels of {} host(s) of the previous account", previous.size());
    for (const auto& host : previous)
        host->shut_down();
    announce();
}

} // namespace velith::ssh::tunnel
