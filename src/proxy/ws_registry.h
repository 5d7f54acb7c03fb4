#pragma once

#include "utils/guarded.h"
#include "utils/result.h"
#include "utils/web_socket.h"

#include <atomic>
#include <map>
#include <optional>
#include <string>

namespace velith::ws_proxy {

struct Conn {
    std::string owner; // the account that opened it
    std::shared_ptr<web_socket::Socket> socket;
};

// The open WebSockets of the signed-in account. Closing one never waits, and its page hears nothing of it.
class Registry {
  public:
    std::chrono::milliseconds connect_timeout = std::chrono::seconds(15);

    std::uint32_t next_id() { return next_id_++; }

    // False when the account has changed since that epoch: then the socket is closed.
    bool add(std::uint32_t id, Conn conn, std::uint64_t owner_epoch);
    // For a socket that has ended by itself.
    void unregister(std::uint32_t id);

    Result<void, std::string> send(std::uint32_t id, const std::optional<std::string>& signed_in,
                                   WipedString data);
    void close(std::uint32_t id);
    void close_all_for_owner(std::uint64_t owner_epoch);

  private:
    struct State {
        std::map<std::uint32_t, Conn> connections;
        std::uint64_t owner_epoch = 0;
    };

    Guarded<State> state_{Rank::web_sockets};
    std::atomic<std::uint32_t> next_id_ = 1;
};

} // namespace velith::ws_proxy
