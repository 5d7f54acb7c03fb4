#pragma once

#include "agents/connection/exec_output.h"
#include "agents/records/events.h"
#include "sftp/client/client.h"
#include "ssh/connect/connect_host.h"

namespace velith::agents {

using SharedSftp = std::shared_ptr<sftp::SftpClient>;

inline constexpr char began_too_late[] =
    "The user allowed this, but it could not begin within a minute; nothing was done. Try again.";

// The agents' own SSH connection to one host. All agents and all their calls share it.
class AgentConnection : public std::enable_shared_from_this<AgentConnection> {
  public:
    // Every operation on the connection holds a permit while it runs. There are four for each agent, so that
    // none keeps the others from working, and eight in all: servers allow ten channels, and files take two.
    class Permit {
      public:
        Permit(AgentConnection& owner, std::string agent_id)
            : owner_(&owner), agent_id_(std::move(agent_id)) {}

        Permit(Permit&& other) noexcept
            : owner_(std::exchange(other.owner_, nullptr)), agent_id_(std::move(other.agent_id_)) {}

        ~Permit();

      private:
        AgentConnection* owner_;
        std::string agent_id_;
    };

    // Connects without the user: a host key that isn't confirmed and a login that needs a touch of a security
    // key are refused, and so is a host that doesn't lead to `destination` any more.
    static Result<std::shared_ptr<AgentConnection>, std::string>
    open(const shell::App& app, const std::string& host_id, std::uint64_t epoch, const PreparedHost& prepared,
         const std::optional<ssh::Destination>& destination, const Clock& clock, const std::stop_token& stop);
    AgentConnection(ssh::ConnectedHost connected, std::string host_id, std::uint64_t epoch,
                    bool has_chosen_login, const Clock& clock);

    const std::string host_id;
    const std::string username;
    const std::vector<std::string> teams; // of the host and its jump hosts
    const ssh::Destination destination;
    // How long the server may take to open a channel. After that, as after a change of network, the next call
    // gets a new connection.
    std::chrono::milliseconds channel_timeout = std::chrono::seconds(30);

    ssh::SshConnection& ssh() const { return *connection_.host; }

    const ssh::HostKeyContext& key_context() const { return connection_.key_context; }

    bool has_team_among(const std::set<std::string>& team_ids) const;
    bool is_reusable(std::uint64_t epoch) const;

    // For one call: the connection is in use for as long as this pointer lives. Null when the connection is
    // closing.
    std::shared_ptr<AgentConnection> lease();
    // True when the connection has ended, or no call has used it for that time. Then no call gets it any
    // more.
    bool retire_if_idle(std::chrono::milliseconds time);

    using Deadline = std::optional<std::chrono::steady_clock::time_point>;

    // Waits while the agent has none left.
    Result<Permit, std::string> take_permit(const std::string& agent_id, const std::stop_token& stop,
                                            Deadline latest);
    // A command that fails or runs out of time is no failure here.
    Result<ExecOutput, std::string> exec(const Permit&, const std::string& command,
                                         std::chrono::milliseconds timeout, const std::stop_token& stop);

    // Both file sessions are opened at their first use, and kept.
    Result<SharedSftp, std::string> sftp(const std::stop_token& stop);
    // While another call opens the one as root, which can take a question to the user, this waits for it.
    Result<SharedSftp, std::string> root_sftp(const std::function<Result<SharedSftp, std::string>()>& open,
                                              const std::stop_token& stop, Deadline latest);
    // Forgets a file session if the error says that it has ended, so that the next call opens a new one. If
    // it has stopped responding, the next call even gets a new connection: reading some files, such as
    // /proc/kmsg, blocks the server's side for good, and that holds its channel.
    void forget_if_gone(const SharedSftp& session, const sftp::SftpError& error);
    // Closes the file session as root. One that is being opened is waited for.
    void drop_root();

    // Waits until no call uses the connection any more.
    void wait_for_calls();
    // From now on the connection gives no more leases or permits.
    void refuse_operations();
    // Call it once. Operations that still run on the connection fail. It takes some seconds at most.
    void close();

  private:
    ssh::SshConnection::Opened open_for(const std::string& command, const std::stop_token& stop);
    // Closes a file session that no call uses now. False when there is none.
    bool close_idle_files();

    struct Use {
        std::chrono::milliseconds last;
        std::multiset<std::string> permits_taken = {}; // the agents that hold them
        int leases = 0;
        bool is_closing = false;
    };

    const Clock& clock_;
    const std::uint64_t epoch_;
    const bool has_chosen_login_; // in place of the one in the host's record
    const std::chrono::milliseconds opened_at_ = clock_.since_boot();
    ssh::jump::HostConnection connection_;
    Watched<Use> use_{Rank::agent_connections, opened_at_};
    std::atomic<bool> has_stalled_ = false;
    Guarded<SharedSftp> sftp_{Rank::agent_files};
    // Locked while the user is asked for sudo's password.
    Guarded<SharedSftp> root_sftp_{Rank::agent_root_files};
};

} // namespace velith::agents
