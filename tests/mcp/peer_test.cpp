/*
 * Checks is_from_own_user over real loopback connections: first which pairs of users it admits,
 * then how large a block it allocates while many connections are open. The first test changes
 * users inside short-lived threads, so the test's own thread stays root and can start the next
 * row. The second reads a maximum that the allocation hook keeps per thread.
 */
#include "mcp/peer.h"
#include "support/sockets.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

static thread_local std::size_t largest_block = 0;

// The sanitizers call this for each block that is allocated.
extern "C" void __sanitizer_malloc_hook(const volatile void*, std::size_t size) { // NOLINT
    largest_block = std::max(largest_block, size);
}

namespace velith::mcp {
namespace {

using namespace support;

// The system call changes this thread alone, which no function of the C library does.
void become(uid_t user) {
    // The two -1 leave the real and the saved user as they are, so just the effective user
    // changes.
    ASSERT_EQ(::syscall(SYS_setresuid, -1, user, -1), 0);
}

TEST(Peer, IsThisUserOrRootForAsLongAsItHasTheConnection) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can pass for somebody else";
    constexpr uid_t root = 0, ann = 65533, ben = 65534;

    enum End { open, half_closed, closed };

    struct Row {
        uid_t server, client;
        End end;
        bool is_admitted;
    };

    const Row rows[] = {
        {ann, ann, open, true},   {ann, ann, half_closed, true},  {ann, root, open, true},
        {ann, ben, open, false},  {ann, ben, half_closed, false}, {ann, ben, closed, false},
        {root, ben, open, false}, {root, ben, closed, false},     {ann, root, half_closed, true},
    };
    const auto listener = listen_on_loopback();
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        Descriptor client;
        std::thread([&] {
            become(row.client);
            client = connect_to(port_of(listener.get()));
            if (row.end == half_closed)
                ::shutdown(client.get(), SHUT_WR);
            if (row.end == closed)
                client = {};
        }).join();
        // The client has connected, and perhaps closed again, before this line; the connection
        // waits in the listener's queue.
        const Descriptor accepted(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
        std::thread([&] {
            become(row.server);
            EXPECT_EQ(is_from_own_user(accepted.get()), row.is_admitted);
        }).join();
    }
}

// Other users can open connections by the hundred thousand, and the system lists them all.
TEST(Peer, TakesLittleMemoryToFindWhateverOthersHaveOpen) {
    const auto listener = listen_on_loopback();
    std::vector<Descriptor> open;
    // Both ends stay open in this process, so 400 rounds hold 800 sockets.
    for (int count = 0; count < 400; ++count) {
        open.push_back(connect_to(port_of(listener.get())));
        open.emplace_back(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
    }
    largest_block = 0;
    EXPECT_TRUE(is_from_own_user(open.back().get()));
    // Shows that the hook was called; otherwise the 0 from the reset would pass the upper limit
    // below.
    EXPECT_GT(largest_block, 0u);
    EXPECT_LT(largest_block, 32 * 1024);
}

} // namespace
} // namespace velith::mcp
