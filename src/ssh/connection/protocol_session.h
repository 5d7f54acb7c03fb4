#pragma once

#include "utils/descriptor.h"

#include <chrono>
#include <cstdint>
#include <libssh/libssh.h>
#include <poll.h>
#include <string>

namespace velith::ssh {

inline constexpr std::chrono::seconds goodbye_patience{5};

// The protocol library's session over a connected socket. None of its calls wait but the goodbye, and only
// the connection's thread makes them.
class ProtocolSession {
  public:
    // Both are the same socket: the library closes its own.
    ProtocolSession(Descriptor socket, Descriptor library_socket, std::string user);
    ProtocolSession(const ProtocolSession&) = delete;
    ~ProtocolSession();

    ssh_session get() const { return session_; }

    const char* user() const { return user_.c_str(); }

    // SSH_AGAIN until the keys are exchanged.
    int connect();
    std::string server_key() const; // algorithm and Base64
    bool is_identified() const;     // whether the server told its version

    // Lets the library read and write what it can. False when it had enough for one turn.
    bool pump();
    bool is_alive() const;
    std::string error() const;
    pollfd wish() const;

    // Written, but not taken by the line yet.
    bool has_pending_output() const { return ssh_get_poll_flags(session_) & SSH_WRITE_PENDING; }

    // Every packet may have changed any channel, and answered any question.
    std::uint64_t received_packets() const { return packets_.in_packets; }

    void send_keepalive();
    void say_goodbye(const std::string& text);

  private:
    Descriptor socket_;
    Descriptor library_socket_; // until the library has it
    std::string user_;
    ssh_session session_;
    ssh_event event_;
    ssh_counter_struct bytes_{};
    ssh_counter_struct packets_{};
    bool is_connected_ = false;
};

} // namespace velith::ssh
