#pragma once

#include "agents/connection/connection.h"

namespace velith::agents {

// The agents' connections, at most one in use for each host. Closing never waits, neither for a server nor
// for a connection that is just being opened: whoever opens one adds it here, and then checks again whether
// the agent may still use the host.
class Connections {
  public:
    using Connection = std::shared_ptr<AgentConnection>;
    using Turn = Guarded<std::monostate>;

    // The lock that a call holds while it looks up or opens a host's connection, so that calls that come
    // together share one.
    std::shared_ptr<Turn> slot(const std::string& host_id);

    // Both lease the host's connection to a call. Null when there is none to use. `reusable` retires one that
    // has ended or mustn't be used any longer.
    Connection reusable(const std::string& host_id, std::uint64_t epoch);
    Connection add(const Connection& connection);

    // The host's connection gets no new calls. It is closed when its last call has ended, and can be closed
    // earlier like any other connection.
    void retire(const std::string& host_id);

    void close(const Connection& connection);
    void close_host(const std::string& host_id);
    void close_teams(const std::set<std::string>& team_ids);
    void close_all();
    void close_idle(std::chrono::milliseconds time);
    // Closes the file sessions as root of the connections that lead to or through a host of these teams.
    void drop_root_teams(const std::set<std::string>& team_ids);

  private:
    struct Table {
        std::map<std::string, std::weak_ptr<Turn>> slots;
        std::map<std::string, Connection> in_use;
        std::set<Connection> open; // also those that are retiring
    };

    std::set<Connection> all() { return table_.lock()->open; }

    Guarded<Table> table_{Rank::agent_connections};
};

} // namespace velith::agents
