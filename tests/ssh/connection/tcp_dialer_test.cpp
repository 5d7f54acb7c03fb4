/*
 * Dials loopback ports that refuse, stay silent or accept, and checks which socket or error
 * dial_tcp gives back. The silent port is made by filling a listener's queue, since a closed one
 * would refuse at once. A dial to it ends only by a deadline or a stop request, and each has its
 * own error kind.
 */
#include "ssh/connection/tcp_dialer.h"
#include "support/sockets.h"

#include <cstring>
#include <gtest/gtest.h>
#include <vector>

namespace velith::ssh {
namespace {

using namespace support;
using namespace std::chrono_literals;
using Kind = ConnectionError::Kind;

SocketAddress address_of(const Descriptor& listener) {
    SocketAddress address{{}, sizeof address.value};
    getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address.value), &address.size);
    return address;
}

// A port that doesn't answer: its queue is full.
struct DeadPort {
    // The listener must be declared first, as connect() asks it for its address while waiting is
    // initialised.
    Descriptor listener = listen_on_loopback(0);
    Descriptor waiting[2] = {connect(), connect()};

    Descriptor connect() const {
        const auto address = address_of(listener);
        // Without SOCK_NONBLOCK, connecting to a full queue could block the test itself.
        Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address.value), address.size);
        return socket;
    }
};

TEST(TcpDialer, TakesTheFirstAddressThatAnswers) {
    const DeadPort dead;
    const auto alive = listen_on_loopback();
    const auto closed = bind_to_loopback();
    const SocketAddress addresses[] = {address_of(dead.listener), address_of(closed), address_of(alive)};
    const auto socket = dial_tcp(addresses, {}, std::chrono::steady_clock::now() + 1min);
    ASSERT_TRUE(socket) << socket.error().text;
    // A peer here that receives the text shows that the dialer got past the silent and the
    // refusing address.
    const Descriptor peer(accept(alive.get(), nullptr, nullptr));
    EXPECT_EQ(send(socket->get(), "hello", 5, 0), 5);
    char text[6] = {};
    EXPECT_EQ(recv(peer.get(), text, 5, 0), 5);
    EXPECT_STREQ(text, "hello");
}

TEST(TcpDialer, TellsWhyNobodyAnswered) {
    const int closed = free_port();
    EXPECT_EQ(dial_tcp("127.0.0.1", closed, {}).error().text, "Connection refused");
    EXPECT_EQ(dial_tcp("no..name", 22, {}).error().text, "Name or service not known");

    const DeadPort dead;
    const auto port = port_of(dead.listener.get());
    EXPECT_EQ(dial_tcp("127.0.0.1", port, {}, std::chrono::steady_clock::now() + 20ms).error().kind,
              Kind::timed_out);
    // Already requested when the dial begins, so that the outcome doesn't hang on timing.
    std::stop_source source;
    source.request_stop();
    EXPECT_EQ(dial_tcp("127.0.0.1", port, source.get_token()).error().kind, Kind::cancelled);
}

} // namespace
} // namespace velith::ssh
