/*
 * Tests connections that run through other connections, and sockets forwarded by a server. A chain
 * is built by dialing each next server through the last connection and signing in there, so bytes
 * for the last hop pass through the earlier ones. The tests check that large data arrives whole,
 * that giving up at random moments leaves no descriptor or connection behind, and that each
 * direction of a forwarded socket ends by itself. Service plays the far end where a test needs one
 * that answers only after its input has ended.
 */
#include "peer.h"
#include "support/odd_ssh_server.h"

#include <filesystem>
#include <random>

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;

SshConnection::Route route_to(int port) {
    return {"127.0.0.1", port};
}

std::size_t open_descriptors() {
    // Listing the directory opens a descriptor of its own, which is counted too. Every call has
    // this extra one, so two counts can still be compared.
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}));
}

template <class Condition>
bool becomes_true(Condition condition) {
    // Tries 3000 times with 10 ms between, which is at least 30 seconds before it gives up.
    for (int i = 0; i < 3000; ++i, std::this_thread::sleep_for(10ms))
        if (condition())
            return true;
    return false;
}

// Signs in at each server through the one before. Shorter than asked when it was given up.
std::vector<std::shared_ptr<SshConnection>> open_chain(std::span<const SshServer> servers,
                                                       const std::stop_token& stop = {}) {
    std::vector<std::shared_ptr<SshConnection>> chain;
    for (const auto& server : servers) {
        auto socket = chain.empty() ? dial_tcp("127.0.0.1", server.port(), stop)
                                    : chain.back()->dial(route_to(server.port()), stop);
        if (!socket)
            break;
        auto connection = SshConnection::connect(std::move(*socket), "anna", stop);
        if (!connection || !(*connection)->sign_in_with_key(read_key(server.key_file()), stop))
            break;
        // Added only after the sign-in call has given an answer, so the length of the chain tells
        // how far it got.
        chain.push_back(std::move(*connection));
    }
    return chain;
}

// New keys every few megabytes, on every hop.
TEST(Route, CarriesConnectionsInsideConnections) {
    const std::string config = "RekeyLimit 9M";
    const SshServer servers[] = {SshServer(config), SshServer(config), SshServer(config)};
    auto chain = open_chain(servers);
    ASSERT_EQ(chain.size(), 3);
    EXPECT_EQ(chain[2]->server_key(), servers[2].host_key());

    const auto channel = chain[2]->exec("cat", {}).value();
    std::string text;
    // A line is 1023 digits and a line break, 1024 bytes, so the text has 20,480,000 bytes. That
    // passes the limit of 9M twice in each direction.
    for (int i = 0; i < 20'000; ++i)
        text += fmt::format("{:01023}\n", i);
    // Writes on a thread of its own because cat answers while it still reads. Writing all of it
    // before reading could fill both directions and block them. The end of writing lets cat
    // finish, and with it read_all.
    tasks::Task writer([&](const std::stop_token&) {
        EXPECT_TRUE(channel->write_all(as_bytes(text)));
        EXPECT_TRUE(channel->end_writing());
    });
    EXPECT_TRUE(read_all(*channel) == text);

    // Closes from the innermost hop outwards, since each goodbye has to travel through the
    // connections before it.
    for (; !chain.empty(); chain.pop_back())
        chain.back()->close("through");
    for (const auto& server : servers)
        EXPECT_TRUE(server.logs("11: through"));
}

TEST(Route, LeavesNothingOpenWhereverItIsGivenUp) {
    const SshServer servers[] = {SshServer(), SshServer(), SshServer()};
    const auto open_before = open_descriptors();
    // A fixed seed gives the same timeouts, from 0 to 1499 ms, on every run.
    std::mt19937 random(7);
    std::vector<tasks::Task> attempts;
    for (int i = 0; i < 50; ++i) {
        const std::chrono::milliseconds timeout(random() % 1500);
        // The timeout is copied because the loop's variable is gone before the attempt ends.
        attempts.emplace_back([&, timeout](const std::stop_token&) {
            std::stop_source source;
            // Stops the attempt when its time is up, wherever the chain has got to by then.
            tasks::Task clock([&](const std::stop_token& stop) {
                tasks::wait_for(stop, timeout);
                source.request_stop();
            });
            open_chain(servers, source.get_token());
        });
        // Lets attempts overlap in groups of five, so the 50 make ten groups.
        if (attempts.size() == 5)
            attempts.clear();
    }
    attempts.clear();
    // Polls, as the last descriptors and the servers' own connections may go a little later than
    // the attempts.
    EXPECT_TRUE(becomes_true([&] { return open_descriptors() <= open_before; })) << open_descriptors();
    for (const auto& server : servers)
        EXPECT_TRUE(becomes_true([&] { return server.connections() == 0; })) << server.connections();
}

// Somebody behind the server who reads to the end before he answers with what he read.
class Service {
  public:
    Service() : listener_(listen_on_loopback()) {}

    int port() const { return port_of(listener_.get()); }

  private:
    Descriptor listener_;
    // Declared after listener_, because its thread uses that socket from the start.
    tasks::Task task_{[this](const std::stop_token& stop) {
        // Accepting blocks without a limit; shutting the listener down makes it fail, and that
        // ends the loop.
        std::stop_callback on_stop(stop, [&] { shutdown(listener_.get(), SHUT_RDWR); });
        for (int peer; (peer = accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
            const Descriptor socket(peer);
            const auto text = receive_all(peer);
            // One send may take only part of the text, so the next goes on from where it stopped.
            for (std::size_t at = 0; at < text.size();)
                at += static_cast<std::size_t>(
                    std::max<ssize_t>(send(peer, text.data() + at, text.size() - at, MSG_NOSIGNAL), 0));
        }
    }};
};

TEST(Route, EndsEachDirectionOnItsOwn) {
    const SshServer server;
    const Service service;
    const auto connection = sign_in(server);
    std::string text;
    for (int i = 0; i < 10'000; ++i)
        text += fmt::format("{:01023}\n", i);

    const auto socket = connection->dial(route_to(service.port()), {}).value();
    tasks::Task writer([&](const std::stop_token&) {
        for (std::size_t at = 0; at < text.size();)
            at += static_cast<std::size_t>(
                send(socket.get(), text.data() + at, text.size() - at, MSG_NOSIGNAL));
        // Ends only the sending half. Service answers after it has read to the end, so this end
        // must cross the connection while the other direction stays open for 10,240,000 bytes on
        // their way back.
        shutdown(socket.get(), SHUT_WR);
    });
    EXPECT_TRUE(receive_all(socket.get()) == text);
}

TEST(Route, EndsWithItsToken) {
    const SshServer server;
    const Service service;
    const auto connection = sign_in(server);
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    const Descriptor near(ends[0]);
    std::stop_source source;
    // Gives one end of the pair to the connection and keeps the other to watch what comes out.
    ASSERT_TRUE(connection->forward(route_to(service.port()), Descriptor(ends[1]), source.get_token()));
    EXPECT_EQ(send(near.get(), "unfinished", 10, MSG_NOSIGNAL), 10);
    source.request_stop();
    // Had the stop passed on as an ordinary end of input, Service would have sent "unfinished"
    // back. Nothing may arrive, and the connection itself lives on.
    EXPECT_EQ(receive_all(near.get()), "");
    EXPECT_TRUE(connection->is_running());
}

TEST(Route, TellsWhyItIsRefused) {
    // Only port 1 may be opened. Port 2 is therefore refused by the server's rule with code 1,
    // while port 1 is allowed but has no listener, which gives code 2.
    const SshServer server("PermitOpen 127.0.0.1:1");
    const auto connection = sign_in(server);
    const auto forbidden = connection->dial(route_to(2), {}).error();
    EXPECT_EQ(forbidden.kind, ConnectionError::Kind::refused);
    EXPECT_EQ(forbidden.code, 1);
    EXPECT_EQ(forbidden.text, "open failed");
    const auto failed = connection->dial(route_to(1), {}).error();
    EXPECT_EQ(failed.kind, ConnectionError::Kind::refused);
    EXPECT_EQ(failed.code, 2);
    EXPECT_EQ(failed.text, "Connection refused");
    EXPECT_TRUE(connection->is_running());
}

} // namespace
} // namespace velith::ssh
