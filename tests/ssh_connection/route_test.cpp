#include "peer.h"

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;

SshConnection::Route route_to(const SshServer& server) {
    return {"127.0.0.1", server.port()};
}

// Signed in behind others.
std::shared_ptr<SshConnection> sign_in_through(const SshConnection& hop, const SshServer& server) {
    auto socket = const_cast<SshConnection&>(hop).dial(route_to(server), {});
    if (!socket)
        throw std::runtime_error(socket.error().text);
    auto connection = SshConnection::connect(std::move(*socket), "anna", {});
    if (!connection)
        throw std::runtime_error(connection.error().text);
    (*connection)->sign_in_with_key(read_key(server.key_file()), {}).value();
    return *connection;
}

// New keys every few megabytes, on every hop.
TEST(Route, CarriesConnectionsInsideConnections) {
    const std::string config = "RekeyLimit 3M";
    const SshServer servers[] = {SshServer(config), SshServer(config), SshServer(config)};
    const auto first = sign_in(servers[0]);
    const auto second = sign_in_through(*first, servers[1]);
    const auto target = sign_in_through(*second, servers[2]);
    EXPECT_EQ(target->server_key(), servers[2].host_key());

    auto channel = target->exec("cat", {});
    ASSERT_TRUE(channel) << channel.error().text;
    std::string text;
    for (int i = 0; i < 400'000; ++i)
        text += fmt::format("{:049}\n", i);
    tasks::Task writer([&](const std::stop_token&) {
        EXPECT_TRUE((*channel)->write_all(as_bytes(text)));
        EXPECT_TRUE((*channel)->end_writing());
    });
    EXPECT_TRUE(read_all(**channel) == text);

    for (const auto& connection : {target, second, first})
        connection->close("through");
    for (const auto& server : servers)
        EXPECT_TRUE(server.logs("11: through"));
}

} // namespace
} // namespace velith::ssh
