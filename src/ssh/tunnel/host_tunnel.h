#pragma once

#include "ssh/jump/open_route.h"
#include "ssh/tunnel/forward_spec.h"
#include "ssh/tunnel/status.h"
#include "ssh/types/destination.h"
#include "utils/guarded.h"
#include "utils/tasks.h"

#include <set>

namespace velith::ssh::tunnel {

struct OpenedHost {
    jump::HostConnection connection;
    Destination destination;
};

// Connects to a host and signs in; it ends soon when the token is asked to stop.
using Opener = std::function<Result<OpenedHost, jump::ConnectFailure>(const std::stop_token& stop)>;

// The same without the user, and only where the lost connection led.
using Reopener = std::function<Result<OpenedHost, jump::ConnectFailure>(const Destination& lost,
                                                                        const std::stop_token& stop)>;

// Dropping it closes its port and all connections through it, and returns when the port is free.
struct RunningForward {
    ForwardSpec spec;
    // The forward ends with the last of these terminals, once nobody is connected through it any more.
    // Nothing: it runs until somebody stops it.
    std::optional<std::set<std::string>> sessions;
    std::set<std::uint64_t> requests; // that asked for it and don't know yet whether the host can be reached
    std::optional<std::string> error;
    // Each connection through it keeps this, too, which counts them.
    std::shared_ptr<const void> use = std::make_shared<std::monostate>();
    tasks::Task listening;
};

using RunningForwards = std::vector<RunningForward>;

// The forwards of one host and the one connection that they share.
class HostTunnel {
  public:
    struct Inner {
        std::string name;
        TunnelState state = TunnelState::connecting;
        std::optional<std::string> error;
        RunningForwards running;
        std::unique_ptr<jump::HostConnection> connection; // may be dead already
        Destination destination;                          // of the latest connection
        Reopener reopen;
        bool is_supervised = false;

        std::shared_ptr<SshConnection> live() const;
        void set_state(TunnelState state, std::optional<std::string> error = {});
    };

    HostTunnel(std::string id, std::uint64_t owner_epoch) : id(std::move(id)), owner_epoch(owner_epoch) {}

    const std::string id;
    const std::uint64_t owner_epoch;
    // Held by the thread that connects to the host, so that only one does at a time.
    Guarded<std::monostate> connecting{Rank::host_forward_connection};
    // Notified when the connection changes.
    Watched<Inner> inner{Rank::host_forwards};

    std::stop_token end() const { return end_.get_token(); }

    HostTunnels snapshot();

    std::shared_ptr<SshConnection> live() { return inner.lock()->live(); }

    // The connection for a forwarded client. Waits a while if the host is still connecting.
    std::shared_ptr<SshConnection> usable_connection(const std::stop_token& stop);

    void set_state(TunnelState state, std::optional<std::string> error = {}) {
        inner.lock()->set_state(state, std::move(error));
    }

    // False, and the forward is closed, when the host was shut down.
    bool add(RunningForward forward);
    // Takes out the forwards that match, for the caller to drop without holding a lock.
    RunningForwards take(const std::function<bool(RunningForward&)>& fits);
    // True when that changed something.
    bool note_forward_error(const std::string& forward_id, const std::optional<std::string>& error);
    // Ends whatever waits for this host, and its connection in the background.
    RunningForwards shut_down();

  private:
    std::stop_source end_;
    std::stop_callback<std::function<void()>> follow_program_{tasks::program_end(),
                                                              [this] { end_.request_stop(); }};
};

} // namespace velith::ssh::tunnel
