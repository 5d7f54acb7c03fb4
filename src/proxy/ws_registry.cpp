/*
 * Tracks open sockets by id and keeps them from being used across a change of account. A socket is
 * admitted only under the owner epoch that it was opened for, and close_all_for_owner sets the new
 * epoch and empties the table under one lock. A connection still being set up during the change is
 * thus closed by add.
 */
#include "proxy/ws_registry.h"

#include "utils/log.h"

#include <fmt/format.h>

namespace velith::ws_proxy {

bool Registry::add(std::uint32_t id, Conn conn, std::uint64_t owner_epoch) {
    // The lock ends with this if statement, so the socket below is closed without it.
    if (const auto state = state_.lock(); state->owner_epoch == owner_epoch) {
        state->connections.emplace(id, std::move(conn));
        return true;
    }
    log::warn("[ws_proxy] Socket {} was opened for a previous account; closing it", id);
    conn.socket->close();
    return false;
}

void Registry::unregister(std::uint32_t id) {
    state_.lock()->connections.erase(id);
}

Result<void, std::string> Registry::send(std::uint32_t id, const std::optional<std::string>& signed_in,
                                         WipedString data) {
    const auto state = state_.lock();
    const auto found = state->connections.find(id);
    if (found == state->connections.end())
        return Fail(fmt::format("no open WebSocket with id {}", id));
    const auto& [owner, socket] = found->second;
    // Without a signed-in account this comparison fails for any owner, so nothing is sent.
    if (signed_in != owner)
        return Fail(fmt::format("Account mismatch: the request is for user {} but {} is signed in", owner,
                                signed_in ? "user " + *signed_in : "no account"));
    if (!socket->send(std::move(data)))
        return Fail(fmt::format("WebSocket {} is closed", id));
    return {};
}

void Registry::close(std::uint32_t id) {
    // The entry is taken out under the lock and its socket closed after it. An unknown id yields
    // an empty node and nothing happens.
    const auto removed = state_.lock()->connections.extract(id);
    if (removed)
        removed.mapped().socket->close();
}

void Registry::close_all_for_owner(std::uint64_t owner_epoch) {
    const auto previous = std::exchange(*state_.lock(), {.owner_epoch = owner_epoch});
    if (!previous.connections.empty())
        log::info("[ws_proxy] Closing {} socket(s) of the previous account", previous.connections.size());
    for (const auto& [id, conn] : previous.connections)
        conn.socket->close();
}

} // namespace velith::ws_proxy
