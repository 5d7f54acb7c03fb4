/*
 * Gives the connection tests their common steps: read a key, connect, sign in, and turn channel
 * events and streams into text. The helpers that connect, sign in and read a stream throw when a
 * step fails, so a test can use their results unchecked. Wire can sit between a connection and its
 * server, where a thread passes bytes both ways until the test cuts it.
 */
#pragma once

#include "ssh/connection/connection.h"
#include "ssh/connection/tcp_dialer.h"
#include "ssh_keys/container.h"
#include "support/program_end.h"
#include "support/ssh_server.h"

#include <atomic>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <thread>

namespace velith::ssh::test {

using namespace support;

// A key from a file without a passphrase, as a login takes it.
inline std::shared_ptr<const SigningKey> read_key(const std::string& file) {
    const auto key = keys::open_container(*keys::decode_container(*read_file(file)), {}).value();
    // The signer holds its own copy of the key, so it works after this function has returned. The
    // flags of the request choose the signature algorithm.
    return std::make_shared<const SigningKey>(
        SigningKey{key.public_blob(), [key](ByteView data, std::uint32_t flags, const std::stop_token&) {
                       return key.sign(key.signature_algorithm(flags), data);
                   }});
}

inline std::shared_ptr<SshConnection> connect(int port, const std::string& user = "anna") {
    auto socket = dial_tcp("127.0.0.1", port, {});
    if (!socket)
        throw std::runtime_error("no socket: " + socket.error().text);
    auto connection = SshConnection::connect(std::move(*socket), user, {});
    if (!connection)
        throw std::runtime_error("no connection: " + connection.error().text);
    return *connection;
}

// Stands between velith and a server, and can stop passing anything on.
class Wire {
  public:
    explicit Wire(int port) : server_(dial_tcp("127.0.0.1", port, {}).value()) {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
            throw std::runtime_error("no sockets for a wire");
        end_ = Descriptor(ends[0]);
        near_ = Descriptor(ends[1]);
        // Started last, since the thread polls near_ and server_ at once.
        relay_ = tasks::Task([this](const std::stop_token& stop) { relay(stop); });
    }

    // For velith's connection.
    Descriptor end() const { return Descriptor(fcntl(end_.get(), F_DUPFD_CLOEXEC, 0)); }

    // Whether velith can't send any more.
    bool is_full() const {
        pollfd wish{end_.get(), POLLOUT, 0};
        // With a timeout of 0 poll doesn't wait; a result of 0 means that end_ has no room for
        // writing.
        return poll(&wish, 1, 0) == 0;
    }

    // Set by the test while the relay thread reads it, hence atomic.
    std::atomic<bool> is_cut = false;

  private:
    void relay(const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            // Reads and closes nothing while cut, so neither side sees an end and what is sent
            // piles up in the sockets.
            if (is_cut) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                continue;
            }
            pollfd polls[] = {{near_.get(), POLLIN, 0}, {server_.get(), POLLIN, 0}};
            // The limit of 10 ms makes the loop look at the stop and the cut even when no bytes
            // come.
            poll(polls, 2, 10);
            for (const int from : {0, 1}) {
                char bytes[4096];
                // Index 1 - from is the opposite side: 0 sends to 1 and 1 to 0. MSG_NOSIGNAL keeps
                // a closed receiver from ending the program with SIGPIPE.
                if (polls[from].revents)
                    send(polls[1 - from].fd, bytes, read(polls[from].fd, bytes, sizeof bytes), MSG_NOSIGNAL);
            }
        }
    }

    Descriptor end_, near_, server_;
    // The last member, so it is destroyed before the descriptors it polls.
    tasks::Task relay_;
};

// Signs in on the given connection, such as one that runs over a Wire, or opens a new one when
// there is none.
inline std::shared_ptr<SshConnection> sign_in(const SshServer& server,
                                              std::shared_ptr<SshConnection> connection = nullptr) {
    if (!connection)
        connection = connect(server.port());
    const auto answer = connection->sign_in_with_key(read_key(server.key_file()), {});
    if (!answer || answer->kind != SignInAnswer::Kind::signed_in)
        throw std::runtime_error("no sign-in: " + (answer ? "denied" : answer.error().text));
    return connection;
}

inline std::string describe(const ChannelEvent& event) {
    using Kind = ChannelEvent::Kind;
    const std::string bytes(as_text(event.bytes));
    switch (event.kind) {
    case Kind::data: return "out:" + bytes;
    case Kind::error_data: return "err:" + bytes;
    case Kind::end_of_file: return "eof";
    case Kind::exit_status: return "status " + std::to_string(event.status);
    case Kind::exit_signal: return "signal " + event.signal;
    case Kind::closed: return "closed";
    case Kind::lost: return "lost";
    }
    return "?";
}

inline std::vector<std::string> all_events(Channel& channel) {
    std::vector<std::string> events;
    // Runs until next() has nothing more to give, so the channel must come to an end.
    while (const auto event = channel.next())
        events.push_back(describe(*event));
    return events;
}

inline std::string read_all(Stream& stream) {
    std::string text;
    Bytes buffer(64 * 1024);
    for (;;) {
        const auto size = stream.read(buffer);
        if (!size)
            throw std::runtime_error(size.error());
        // A size of 0 is the end of the stream, while a failure throws above.
        if (*size == 0)
            return text;
        text += as_text(ByteView(buffer).first(*size));
    }
}

} // namespace velith::ssh::test
