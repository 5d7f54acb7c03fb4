#include "peer.h"

#include <cstdlib>

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;

// A terminal beside three channels that are full both ways, and new keys all the time: once, this stopped
// making progress. VELITH_SOAK_SECONDS lets it run longer.
TEST(Soak, NothingStopsOrGetsLostOnAFullConnection) {
    const auto seconds = std::getenv("VELITH_SOAK_SECONDS");
    const auto end =
        std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 3);
    const SshServer server("RekeyLimit 20M");
    const auto connection = sign_in(server);

    // The bytes count up to a prime, so that no lost piece goes unseen.
    Bytes pattern(251 * 400);
    for (std::size_t i = 0; i < pattern.size(); ++i)
        pattern[i] = static_cast<std::uint8_t>(i % 251);

    std::vector<tasks::Task> threads;
    std::vector<std::unique_ptr<Channel>> channels;
    for (int i = 0; i < 3; ++i) {
        auto& channel = *channels.emplace_back(connection->exec("cat", {}).value());
        threads.emplace_back([&](const std::stop_token&) {
            while (std::chrono::steady_clock::now() < end)
                ASSERT_TRUE(channel.write_all(pattern));
            ASSERT_TRUE(channel.end_writing());
        });
        threads.emplace_back([&](const std::stop_token&) {
            std::size_t received = 0;
            bool is_intact = true;
            Bytes buffer(64 * 1024);
            while (const auto size = channel.read(buffer).value()) {
                const auto expected = pattern.begin() + static_cast<std::ptrdiff_t>(received % 251);
                is_intact &=
                    std::equal(buffer.begin(), buffer.begin() + static_cast<std::ptrdiff_t>(size), expected);
                received += size;
            }
            EXPECT_TRUE(is_intact);
            EXPECT_EQ(received % pattern.size(), 0);
            EXPECT_GT(received, pattern.size());
        });
    }

    const auto shell = connection->open_shell({}, {}).value();
    int echoes = 0;
    for (std::string output; std::chrono::steady_clock::now() < end; output.clear(), ++echoes) {
        ASSERT_TRUE(shell->write_all(as_bytes(fmt::format("echo =$((1000 + {}))=\n", echoes))));
        while (!output.contains(fmt::format("={}=", 1000 + echoes)))
            output += as_text(shell->next().value().bytes);
    }
    EXPECT_GT(echoes, 0);
    for (auto& thread : threads)
        thread.wait();
}

} // namespace
} // namespace velith::ssh
