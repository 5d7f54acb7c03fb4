#pragma once

#include "shell/app.h"
#include "ssh/session_log/writer.h"
#include "utils/guarded.h"

#include <map>
#include <set>

namespace velith::ssh::session_log {

enum class LogState : std::uint8_t {
    on,
    failed,
    stopped, // by a team's rule
    closed,  // ended with its session: pages are told, but the registry keeps no such log
};

// Event "ssh-session-log"
struct SessionLogStatus {
    std::string sessionId;
    LogState state{};
    std::optional<std::string> path; // of the file that is being written
    std::optional<std::string> error;
};
BOOST_DESCRIBE_STRUCT(SessionLogStatus, (), (sessionId, state, path, error))

// The logs of all terminals. Every change is told to the pages in the order in which it happens.
class Registry {
  public:
    explicit Registry(shell::App app) : app_(std::move(app)) {}

    bool has(const std::string& session_id);
    // Whether the team's rules forbid logging its hosts. False without a team.
    bool forbids(const std::optional<std::string>& team_id);

    // Fails with a word for the program's own log.
    Result<void, std::string_view> insert(const SessionLogStatus& status, const std::string& host_id,
                                          const std::optional<std::string>& team_id, Control control);
    void update(const std::string& session_id, const WriterEvent& event);
    void session_ended(const std::string& session_id);

    // Replaces the list of teams whose hosts may not be logged. Running logs of such hosts end at once, and
    // stay ended when the team is taken off the list.
    void forbid(const std::vector<std::string>& team_ids);

    // A host can be moved to another vault while it is logged. From then on the new vault's rules hold.
    void host_belongs_to(const std::string& host_id, const std::optional<std::string>& team_id);

    std::vector<SessionLogStatus> list(); // by session id

    // Waits until all logs are written, but no longer than this.
    void close_all(std::chrono::steady_clock::duration limit);

  private:
    struct Entry {
        SessionLogStatus status;
        std::string host_id;
        std::optional<std::string> team_id;
        Control control;
    };

    struct Table {
        std::map<std::string, Entry, std::less<>> entries;
        std::set<std::string, std::less<>> forbidden;

        bool forbids(const std::optional<std::string>& team_id) const {
            return team_id && forbidden.contains(*team_id);
        }
    };

    // Changes what the teams' rules apply to, and ends the logs that are forbidden by now.
    void change(const std::function<void(Table&)>& rules);

    // Called under the table's lock, which keeps the events in order.
    void tell(const SessionLogStatus& status);

    shell::App app_;
    Guarded<Table> table_{Rank::session_logs};
};

} // namespace velith::ssh::session_log

template <>
inline constexpr auto velith::json::words<velith::ssh::session_log::LogState> =
    std::to_array<velith::json::Word<velith::ssh::session_log::LogState>>(
        {{velith::ssh::session_log::LogState::on, "on"},
         {velith::ssh::session_log::LogState::failed, "failed"},
         {velith::ssh::session_log::LogState::stopped, "stopped"},
         {velith::ssh::session_log::LogState::closed, "closed"}});
