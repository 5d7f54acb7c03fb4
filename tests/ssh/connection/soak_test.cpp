#include "peer.h"

#include <cstdlib>

namespace velith::ssh {
namespace {

using namespace test;
using namespace std::chrono_literals;

// A terminal beside three channels that are full both ways, and new keys all the time: once, this stopped
// making progress. VELITH_SOAK_SECONDS lets it run longer.
TEST(Soak, NothingStopsOrGetsLostOnAFullConnection) {
    const SshServer server("RekeyLimit 20M");
    const auto connection = sign_in(server);
    const auto shell = connection->open_shell({}, {}).value();
    std::vector<std::unique_ptr<Channel>> channels;
    for (int i = 0; i < 3; ++i)
        channels.push_back(connection->exec("cat", {}).value());

    // Only now, since a busy machine takes seconds to open them.
    const auto seconds = std::getenv("VELITH_SOAK_SECONDS");
    const auto end =
        std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 3);

    // The bytes count up to a prime, so that no lost piece goes unseen.
    Bytes pattern(251 * 400);
    for (std::size_t i = 0; i < pattern.size(); ++i)
        pattern[i] = static_cast<std::uint8_t>(i % 251);

    std::vector<tasks::Task> threads;
    for (auto& opened : channels) {
        auto& channel = *opened;
        threads.emplace_back([&](const std::stop_token&) {
            do
                ASSERT_TRUE(channel.write_all(pattern));
            while (std::chrono::steady_clock::now() < end);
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
            EXPECT_GE(received, pattern.size());
        });
    }

    int echoes = 0;
    do {
        ASSERT_TRUE(shell->write_all(as_bytes(fmt::format("echo =$((1000 + {}))=\n", echoes))));
        for (std::string output; !output.contains(fmt::format("={}=", 1000 + echoes));)
            output += as_text(shell->next().value().bytes);
        ++echoes;
    } while (std::chrono::steady_clock::now() < end);
    for (auto& thread : threads)
        thread.wait();
}

} // namespace
} // namespace velith::ssh
