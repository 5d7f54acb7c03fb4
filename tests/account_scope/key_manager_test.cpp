/*
 * Checks how KeyManager ties a session to its owner and how AccountScope tells whoever registered
 * that an owner is gone. The fixture listens at one Holding of the scope and writes down each
 * reset, so the tests can see which session changes count as a change of owner. The last two tests
 * look at the reset's own order when a holding fails, and at StaleOwner becoming a command's error
 * text.
 */
#include "account_scope/key_manager.h"
#include "account_scope/stale_owner.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <stdexcept>

namespace velith::account_scope {
namespace {

struct FixedClock : Clock {
    // The last 999 ms show that started_at is cut to whole seconds, not rounded: 1'700'000'000'999
    // becomes 1'700'000'000.
    std::int64_t utc_ms() const override { return 1'700'000'000'999; }
};

crypto::SecureBytes key(std::uint8_t byte) {
    return crypto::SecureBytes(Bytes(32, byte));
}

class KeyManagement : public testing::Test {
  protected:
    KeyManagement() {
        scope.on_reset(Holding::vault, [&](const OwnerChange& change) {
            resets.push_back(fmt::format("{} {}", change.epoch, change.keep_flow_id.value_or("-")));
        });
    }

    AccountScope scope;
    FixedClock clock;
    KeyManager manager{scope, clock};
    std::vector<std::string> resets; // "epoch flow"
};

TEST_F(KeyManagement, LetsEverythingGoWithTheAccountAndOnlyThen) {
    // Without a session there is no owner to let go, so neither this call nor the one with f3
    // leaves a line in resets.
    manager.clear_session_keeping("f1");
    manager.set_session(key(1), "u1", 1);
    // The same user with a newer key replaces the session in place: the epoch stays 1 and nothing
    // is reset.
    manager.set_session(key(2), "u1", 2);
    EXPECT_EQ(manager.session()->dek, key(2));
    EXPECT_EQ(manager.session()->dek_version, 2);
    EXPECT_EQ(manager.session()->started_at, 1'700'000'000);
    manager.set_session(key(3), "u2", 1);
    manager.clear_session_keeping("f2");
    EXPECT_FALSE(manager.session());
    manager.clear_session_keeping("f3");
    manager.set_session(key(3), "u2", 1);
    EXPECT_EQ(resets, (std::vector<std::string>{"1 -", "2 -", "3 f2", "4 -"}));
    EXPECT_EQ(manager.owner_epoch(), 4);
}

TEST_F(KeyManagement, SaysForWhomARequestIs) {
    const std::string mismatch = "Account mismatch: the request is for user ";
    EXPECT_EQ(manager.require_user("u1").error(), mismatch + "u1 but no account is signed in");
    EXPECT_TRUE(manager.require_user_or_signed_out("u1"));
    manager.set_session(key(1), "u1", 1);
    EXPECT_TRUE(manager.require_user("u1"));
    EXPECT_TRUE(manager.require_user_or_signed_out("u1"));
    // User ids are compared exactly, so U1 is somebody else than u1.
    EXPECT_EQ(manager.require_user("U1").error(), mismatch + "U1 but user u1 is signed in");
    EXPECT_EQ(manager.require_user_or_signed_out("u2").error(), mismatch + "u2 but user u1 is signed in");
}

TEST(AccountScope, GoesThroughAllHoldingsInOrderWhateverHappensInOne) {
    AccountScope scope;
    std::vector<int> order;
    std::vector<std::string> closed;
    // Registered from last to first, so the ascending order expected below comes from the values
    // of Holding.
    for (int i = static_cast<int>(Holding::spare_window); i >= 0; --i)
        scope.on_reset(static_cast<Holding>(i), [&, i](OwnerChange& change) {
            order.push_back(i);
            if (i == static_cast<int>(Holding::sessions))
                throw std::runtime_error("broken");
            // The holdings share one OwnerChange: what is written here is read by file_watchers,
            // which therefore has to come later.
            if (i == static_cast<int>(Holding::file_sessions))
                change.closed_file_sessions = {"s1"};
            if (i == static_cast<int>(Holding::file_watchers))
                closed = change.closed_file_sessions;
        });
    scope.reset(1, {});
    EXPECT_EQ(order, (std::vector<int>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
    EXPECT_EQ(closed, std::vector<std::string>{"s1"});
}

TEST(StaleOwner, IsTheTextOfACommandsFailure) {
    auto store = []() -> Result<void, StaleOwner> { return Fail(StaleOwner()); };
    auto command = [&]() -> Result<int, std::string> {
        // TRY hands the StaleOwner on as the std::string error of the calling function.
        TRY(store());
        return 1;
    };
    EXPECT_EQ(command().error(),
              "The signed-in account changed while this operation was running; its result was discarded");
}

} // namespace
} // namespace velith::account_scope
