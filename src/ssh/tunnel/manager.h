#pragma once

#include "ssh/tunnel/host_tunnel.h"

#include <atomic>

namespace velith::ssh::tunnel {

struct StartRequest {
    std::string host_id;
    std::string host_name;
    std::vector<ForwardSpec> forwards;     // to add to those that run; none: only reconnects the host
    std::optional<std::string> session_id; // the terminal with which they end
    std::uint64_t owner_epoch = 0;         // of the account that wants them
    Opener open;
    Reopener reopen; // for whenever the connection was lost
    // Where the host's record leads now: an open connection to another destination is replaced.
    std::optional<Destination> destination = {};
    // Whether the host's running forwards may come to lead through another address with this request.
    bool may_move = true;
};

// How long and how often a lost connection is retried.
struct Persistence {
    std::vector<std::chrono::milliseconds> pauses; // before each try; the last one repeats
    std::chrono::milliseconds timeout;
};

// All forwards of the signed-in account.
class TunnelManager {
  public:
    explicit TunnelManager(
        Persistence persistence = {.pauses = {std::chrono::seconds(0), std::chrono::seconds(1),
                                              std::chrono::seconds(2), std::chrono::seconds(4),
                                              std::chrono::seconds(8), std::chrono::seconds(15)},
                                   .timeout = std::chrono::seconds(300)})
        : persistence_(std::move(persistence)) {}

    // Set at start-up. Called without any lock, by several threads at once.
    std::function<void()> on_change;

    void announce() const {
        if (on_change)
            on_change();
    }

    std::vector<HostTunnels> snapshot();
    std::size_t forward_count();

    // Fails as a whole when the host can't be reached; forwards that can't listen are told in the outcome.
    Result<StartOutcome, std::string> start(const StartRequest& request);

    // These return when the ports are free.
    void stop_forward(const std::string& host_id, const std::string& forward_id);
    void stop_host(const std::string& host_id);
    void session_ended(const std::string& session_id);
    // Stops the forwards whose terminals have all ended, except those that somebody is still connected
    // through.
    void end_abandoned();
    void reset_for_owner(std::uint64_t epoch);

  private:
    using Host = std::shared_ptr<HostTunnel>;

    struct Registry {
        std::vector<Host> hosts;
        std::uint64_t owner_epoch = 0;
    };

    struct Plan {
        Host host;
        bool is_new = false;
        std::vector<ForwardSpec> to_start;
        std::vector<ForwardFailure> failed;
    };

    std::vector<Host> hosts();
    Host find(const std::string& host_id);
    RunningForwards remove(const Host& host);
    void remove_if_empty(const Host& host);

    Result<Plan, std::string> begin(const StartRequest& request, std::uint64_t number);
    Result<Plan, std::string> register_request(const StartRequest& request, std::uint64_t number);
    Result<bool, std::string> connect(const Host& host, const StartRequest& request);
    Result<void, std::string> install(const Host& host, OpenedHost opened);
    void supervise(const Host& host);
    // Goes on with the pause of that number, and counts the tries.
    void reconnect(const Host& host, std::size_t& tries);
    bool try_again(const Host& host, bool is_last);

    Persistence persistence_;
    std::atomic<std::uint64_t> requests_ = 0;
    // Held while single forwards are started or stopped, so that two requests for the same one don't both
    // open its port.
    Guarded<std::monostate> changing_{Rank::forward_start};
    Guarded<Registry> registry_{Rank::forward_list};
};

} // namespace velith::ssh::tunnel
