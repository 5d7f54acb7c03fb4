#pragma once

#include "ssh/connection/flood_guard.h"
#include "utils/descriptor.h"

#include <chrono>
#include <cstdint>
#include <libssh/libssh.h>
#include <poll.h>
#include <string>
#include <vector>

namespace velith::ssh {

inline constexpr std::chrono::seconds goodbye_timeout{5};

// The protocol library's session over a connected socket. None of its calls wait but the goodbye, and only
// the connection's thread makes them.
class ProtocolSession {
  public:
    // Two descriptors of one socket, since the library closes the one that it is given.
    ProtocolSession(Descriptor socket, Descriptor library_socket, std::string user);
    ProtocolSession(const ProtocolSession&) = delete;
    ~ProtocolSession();

    ssh_session get() const { return session_; }

    const char* user() const { return user_.c_str(); }

    // Before connect().
    void ask_first_for(const std::vector<std::string>& host_key_types);
    // SSH_AGAIN until the keys are exchanged.
    int connect();
    std::string server_key() const; // algorithm and Base64
    bool is_identified() const;     // whether the server told its version

    // What it has said instead, such as that it lets nobody in from here for a while.
    const std::string& words_instead() const { return words_instead_; }

    // Lets the library read and write what it can. False when it stopped early, so that other work gets a
    // turn.
    bool pump();
    bool is_alive() const;
    std::string error() const;
    // What the server has told whoever signs in (RFC 4252, 5.4) since this was asked last.
    std::string take_notice();
    pollfd wish() const;

    // Whether the library holds output that the socket hasn't taken yet.
    bool has_pending_output() const { return ssh_get_poll_flags(session_) & SSH_WRITE_PENDING; }

    // Counts the packets. When it changes, any channel or pending request may have changed.
    std::uint64_t received_packets() const { return flood_guard_.received_packets(); }

    std::uint64_t sent_packets() const { return flood_guard_.sent_packets(); }

    FloodGuard& flood_guard() { return flood_guard_; }

    void send_keepalive();
    void say_goodbye(const std::string& text);

  private:
    void look_for_words();

    Descriptor socket_;
    Descriptor library_socket_; // until connect() gives it to the library
    std::string user_;
    ssh_session session_;
    ssh_event event_;
    FloodGuard flood_guard_;
    bool is_connected_ = false;
    std::string words_instead_;
    std::string last_notice_;
};

} // namespace velith::ssh
