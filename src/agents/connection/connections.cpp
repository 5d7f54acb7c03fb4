/*
 * Leases connections to calls and takes them out of service, with one locked table as the shared
 * state. A call holds the host's turn from `slot`, tries `reusable`, and on null opens a
 * connection and passes it to `add`. `retire` takes a connection only out of `in_use`; it stays in
 * `open` until `close` erases it, so the loops over `all()` still reach it.
 */
#include "agents/connection/connections.h"

#include "utils/tasks.h"

namespace velith::agents {

std::shared_ptr<Connections::Turn> Connections::slot(const std::string& host_id) {
    const auto table = table_.lock();
    std::erase_if(table->slots, [](const auto& entry) { return entry.second.expired(); });
    auto slot = table->slots[host_id].lock();
    if (!slot)
        table->slots[host_id] = slot = std::make_shared<Turn>(Rank::agent_connection);
    return slot;
}

Connections::Connection Connections::reusable(const std::string& host_id, std::uint64_t epoch) {
    auto table = table_.lock();
    const auto found = table->in_use.find(host_id);
    if (found == table->in_use.end())
        return nullptr;
    // The copy keeps the connection alive once the table is unlocked, and `retire` below needs it
    // unlocked to take the same lock again.
    const auto connection = found->second;
    table.unlock();
    if (connection->is_reusable(epoch))
        return connection->lease();
    retire(host_id);
    return nullptr;
}

void Connections::retire(const std::string& host_id) {
    if (const auto entry = table_.lock()->in_use.extract(host_id))
        tasks::spawn([this, connection = entry.mapped()] {
            connection->wait_for_calls();
            close(connection);
        });
}

Connections::Connection Connections::add(const Connection& connection) {
    // Leased before the table shows it, so no other thread can find it there without this call's
    // lease.
    auto lease = connection->lease();
    const auto table = table_.lock();
    table->in_use[connection->host_id] = connection;
    table->open.insert(connection);
    return lease;
}

void Connections::close(const Connection& connection) {
    {
        const auto table = table_.lock();
        // Only the first close gets past this, for instance when the task of `retire` comes after
        // `close_host`.
        if (table->open.erase(connection) == 0)
            return;
        // Compares connections, not hosts, since a retiring one may already have a successor under
        // the same host.
        std::erase_if(table->in_use, [&](const auto& entry) { return entry.second == connection; });
    }
    connection->refuse_operations();
    tasks::spawn([connection] { connection->close(); });
}

void Connections::close_host(const std::string& host_id) {
    for (const auto& connection : all())
        if (connection->host_id == host_id)
            close(connection);
}

void Connections::close_teams(const std::set<std::string>& team_ids) {
    for (const auto& connection : all())
        if (connection->has_team_among(team_ids))
            close(connection);
}

void Connections::close_all() {
    for (const auto& connection : all())
        close(connection);
}

void Connections::close_idle(std::chrono::milliseconds time) {
    for (const auto& connection : all())
        if (connection->retire_if_idle(time))
            close(connection);
}

void Connections::drop_root_teams(const std::set<std::string>& team_ids) {
    for (const auto& connection : all())
        if (connection->has_team_among(team_ids))
            tasks::spawn([connection] { connection->drop_root(); });
}

} // namespace velith::agents
