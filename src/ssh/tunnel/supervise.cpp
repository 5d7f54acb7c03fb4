#include "ssh/tunnel/manager.h"
#include "utils/log.h"

namespace velith::ssh::tunnel {

// As long as the host has forwards: waits for the end of its connection and brings it back.
void TunnelManager::supervise(const Host& host) {
    const auto stop = host->end();
    std::size_t tries = 0; // since a connection has lasted
    for (;;) {
        std::shared_ptr<SshConnection> connection;
        {
            auto inner = host->inner.lock();
            if (!host->inner.wait(inner, stop, {}, [](auto& now) { return now.connection != nullptr; }))
                return;
            connection = inner->connection->host;
        }
        const auto since = std::chrono::steady_clock::now();
        if (!connection->wait_for_end(stop))
            return;
        // A server can let velith sign in and hang up again and again, and each time it would get the login.
        if (std::chrono::steady_clock::now() - since >= persistence_.pauses.back())
            tries = 0;
        std::unique_ptr<jump::HostConnection> lost;
        {
            const auto inner = host->inner.lock();
            if (!inner->connection || inner->connection->host != connection)
                continue; // it was replaced or closed already
            lost.swap(inner->connection);
            inner->set_state(TunnelState::reconnecting);
        }
        lost.reset();
        log::info("[Tunnel] The connection of host {} went; reconnecting", host->id);
        announce();
        reconnect(host, tries);
    }
}

void TunnelManager::reconnect(const Host& host, std::size_t& tries) {
    const auto give_up = std::chrono::steady_clock::now() + persistence_.timeout;
    const auto& pauses = persistence_.pauses;
    for (;;) {
        if (!tasks::wait_for(host->end(), pauses[std::min(tries++, pauses.size() - 1)]))
            return;
        if (try_again(host, std::chrono::steady_clock::now() >= give_up))
            return;
    }
}

// True when there is nothing more to try.
bool TunnelManager::try_again(const Host& host, bool is_last) {
    const auto stop = host->end();
    {
        const auto turn = host->connecting.lock(stop);
        if (!turn || stop.stop_requested())
            return true;
        Reopener reopen;
        Destination lost;
        {
            const auto inner = host->inner.lock();
            // The user has connected by now, or has tried and failed: that isn't repeated behind their back.
            if (inner->live() || inner->state == TunnelState::lost)
                return true;
            reopen = inner->reopen;
            lost = inner->destination;
        }
        auto opened = reopen(lost, stop);
        if (stop.stop_requested())
            return true;
        if (opened) {
            if (!install(host, std::move(*opened)))
                return true;
            log::info("[Tunnel] The connection of host {} is back", host->id);
        } else {
            const auto& [text, needs_user] = opened.error();
            if (!needs_user && !is_last)
                return false;
            if (needs_user)
                log::warn("[Tunnel] Not reconnecting host {} without the user: {}", host->id, text);
            host->set_state(TunnelState::lost, text);
        }
    }
    announce();
    return true;
}

} // namespace velith::ssh::tunnel
