/*
 * Dials through the tcp helpers and turns their DialError into the ConnectionError used for SSH
 * connections. Both overloads send their result through the same translation, so a failure reads
 * alike whichever way the address was given.
 */
#include "ssh/connection/tcp_dialer.h"

namespace velith::ssh {

namespace {

using Deadline = std::optional<std::chrono::steady_clock::time_point>;

Result<Descriptor, ConnectionError> explained(Result<Descriptor, tcp::DialError> socket,
                                              const std::stop_token& stop) {
    if (socket)
        return std::move(*socket);
    // A dial that gave up is described with the stop token at hand; other failures keep their own
    // text.
    if (socket.error().gave_up)
        return Fail(ConnectionError::given_up(stop));
    return Fail(ConnectionError{ConnectionError::Kind::other, socket.error().text});
}

} // namespace

Result<Descriptor, ConnectionError> dial_tcp(const std::string& host, int port, const std::stop_token& stop,
                                             Deadline deadline) {
    return explained(tcp::dial(host, port, stop, deadline), stop);
}

Result<Descriptor, ConnectionError> dial_tcp(std::span<const SocketAddress> addresses,
                                             const std::stop_token& stop, Deadline deadline) {
    return explained(tcp::dial(addresses, stop, deadline), stop);
}

} // namespace velith::ssh
