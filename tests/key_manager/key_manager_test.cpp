/*
 * Checks what is held for the signed-in account and when it is let go. The fixture joins an
 * account scope, a clock that the tests move by hand and the manager built on both, and it logs
 * the scope's resets as text. Marks and grants follow one pattern: a test makes one, lets time
 * pass or changes the session, and then tries to take it, often twice. The last two tests try the
 * scope's reset order and the stale-owner error without the manager.
 */
#include "crypto/signing.h"
#include "key_manager/key_manager.h"
#include "key_manager/stale_owner.h"
#include "utils/base64.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <stdexcept>

namespace velith::key_manager {
namespace {

using namespace std::chrono_literals;

// Wall time stands still, and only now is moved, so the time limits tested below are measured on
// the monotonic clock.
struct TestClock : Clock {
    std::int64_t utc_ms() const override { return 1'700'000'000'999; }

    std::chrono::steady_clock::time_point monotonic() const override { return now; }

    std::chrono::steady_clock::time_point now;
};

// Equal arguments give equal keys, so key(1) can be made again wherever the same key is needed.
crypto::SecureBytes key(std::uint8_t byte) {
    return crypto::SecureBytes(Bytes(32, byte));
}

class KeyManagement : public testing::Test {
  protected:
    KeyManagement() {
        // One step is enough to see each reset once. An entry such as "3 f2" is the new epoch and
        // the flow to be kept, with "-" for none.
        scope.on_reset(ResetStep::vault, [&](const OwnerChange& change) {
            resets.push_back(fmt::format("{} {}", change.epoch, change.keep_flow_id.value_or("-")));
        });
    }

    // The manager is built from the scope and the clock, so both are declared before it and
    // outlive it.
    AccountScope scope;
    TestClock clock;
    KeyManager manager{scope, clock};
    std::vector<std::string> resets; // "epoch flow"
};

TEST_F(KeyManagement, LetsEverythingGoWithTheAccountAndOnlyThen) {
    manager.clear_session_keeping("f1");
    manager.set_session(key(1), "u1", 1);
    manager.set_session(key(2), "u1", 2);
    // A second session of the same user replaces the key and its version without a reset.
    EXPECT_EQ(manager.session()->dek, key(2));
    EXPECT_EQ(manager.session()->dek_version, 2);
    // The clock's 999 milliseconds are cut off, not rounded up.
    EXPECT_EQ(manager.session()->started_at, 1'700'000'000);
    manager.set_session(key(3), "u2", 1);
    manager.clear_session_keeping("f2");
    EXPECT_FALSE(manager.session());
    manager.clear_session_keeping("f3");
    manager.set_session(key(3), "u2", 1);
    // Only a change of account resets: u1 arrives (1), u2 replaces it (2), the session is cleared
    // (3), u2 returns (4). Clearing while nobody is signed in, as with f1 and f3, adds nothing.
    EXPECT_EQ(resets, (std::vector<std::string>{"1 -", "2 -", "3 f2", "4 -"}));
    EXPECT_EQ(manager.owner_epoch(), 4);
}

// The two checks differ only while nobody is signed in. User ids are compared exactly, so U1 is
// not u1.
TEST_F(KeyManagement, SaysForWhomARequestIs) {
    const std::string mismatch = "Account mismatch: the request is for user ";
    EXPECT_EQ(manager.require_user("u1").error(), mismatch + "u1 but no account is signed in");
    EXPECT_TRUE(manager.require_user_or_signed_out("u1"));
    manager.set_session(key(1), "u1", 1);
    EXPECT_TRUE(manager.require_user("u1"));
    EXPECT_TRUE(manager.require_user_or_signed_out("u1"));
    EXPECT_EQ(manager.require_user("U1").error(), mismatch + "U1 but user u1 is signed in");
    EXPECT_EQ(manager.require_user_or_signed_out("u2").error(), mismatch + "u2 but user u1 is signed in");
}

TEST_F(KeyManagement, TakesOnlySigningKeysOfThisVault) {
    // The private key is sealed under key(1), so a session with key(2) can't open it.
    const auto pair = crypto::generate_ed25519_keypair(key(1).as_array()).value();
    const SealedSigningKey sealed{pair.encrypted_private_key, pair.private_key_nonce};
    EXPECT_EQ(manager.set_verified_signing_key(sealed, {}).error(), "Not logged in");
    manager.set_session(key(2), "u1", 1);
    EXPECT_EQ(manager.set_verified_signing_key(sealed, {}).error(),
              "Signing key does not belong to this vault");
    manager.set_session(key(1), "u1", 1);
    // The sealed key opens now, but the published public key is another one.
    EXPECT_EQ(manager.set_verified_signing_key(sealed, "another").error(),
              "Signing key does not match the account's public key");
    // The refused attempts must have left no key behind.
    EXPECT_EQ(manager.session_signing_key("u1").error(), signing_key_not_loaded);
    // With no published key, or an empty one, there is nothing to compare, and opening the sealed
    // key is enough.
    for (const std::optional<std::string>& published :
         {std::optional<std::string>(), {""}, {pair.public_key}})
        EXPECT_TRUE(manager.set_verified_signing_key(sealed, published));
    EXPECT_EQ(base64::encode(manager.session_signing_key("u1").value().public_key()), pair.public_key);
    // Even the same user and key make a new session, which starts without a signing key.
    manager.set_session(key(1), "u1", 1);
    EXPECT_FALSE(manager.session()->signing_key);
}

// From the set-up's mark over the login's grant to the recovery key.
TEST_F(KeyManagement, CarriesTheExportKeyOfASetUpToItsEndOnceAndInTime) {
    const SecureString export_key("e");
    // The order matters: the session is set before the grant, because a new session ends an
    // earlier grant. The arguments make the time, the key or the user differ from what was marked.
    const auto log_in = [&](std::chrono::minutes later = {}, int dek = 1, const char* user_id = "u1") {
        manager.mark_setup("f1", "u1", key(1).as_array());
        const auto mark = manager.take_setup_mark("f1").value();
        clock.now += later;
        manager.set_session(key(dek), user_id, 1);
        manager.grant_setup(mark, export_key);
    };
    const auto take = [&](const char* flow_id = "f1", const char* user_id = "u1") {
        return manager.take_setup_grant(flow_id, user_id).has_value();
    };
    log_in();
    EXPECT_EQ(manager.take_setup_grant("f1", "u1"), export_key);
    // Taking uses the grant up.
    EXPECT_FALSE(take());

    // Ten minutes between mark and grant are already too many.
    log_in(10min);
    EXPECT_FALSE(take());
    // The session's key is not the one that was marked.
    log_in({}, 2);
    EXPECT_FALSE(take());
    // Here the request matches the session, and only the mark names another user.
    log_in({}, 1, "u2");
    EXPECT_FALSE(take("f1", "u2"));
    // A request for the wrong flow or user fails and uses the grant up as well, so the right one
    // fails after it.
    for (const auto& [flow_id, user_id] : {std::pair{"f2", "u1"}, std::pair{"f1", "u2"}}) {
        log_in();
        EXPECT_FALSE(take(flow_id, user_id));
        EXPECT_FALSE(take());
    }
    // The same limit holds when the time passes after the grant.
    log_in();
    clock.now += 10min;
    EXPECT_FALSE(take());
    // A new session ends the grant, even with the same user and key.
    log_in();
    manager.set_session(key(1), "u1", 1);
    EXPECT_FALSE(take());
}

TEST_F(KeyManagement, ForgetsTheSetUpsOfFlowsThatAreGivenUp) {
    using Flow = std::optional<std::string>;

    // A given flow is forgotten alone, no flow means all of them, and except spares one. So f1
    // survives when f2 is named or f1 is excepted.
    const struct {
        Flow flow, except;
        bool is_kept;
    } rows[] = {{{}, {}, false}, {"f1", {}, false}, {"f2", {}, true}, {{}, "f1", true}, {{}, "f2", false}};

    for (const auto& row : rows) {
        manager.mark_setup("f1", "u1", key(1).as_array());
        manager.forget_setup_flows(row.flow, row.except);
        EXPECT_EQ(manager.take_setup_mark("f1").has_value(), row.is_kept);
    }
}

TEST_F(KeyManagement, AllowsAnUpgradeOnceAndInTime) {
    const SecureString export_key("e");
    EXPECT_FALSE(manager.take_upgrade_grant("u1", export_key));
    // The grant holds at 29 minutes and is gone at 30. The last two rows ask in time, but with
    // another user or another export key.
    for (const auto& [user_id, given, later, is_allowed] : {
             std::tuple{"u1", "e", 29min, true},
             std::tuple{"u1", "e", 30min, false},
             std::tuple{"u2", "e", 0min, false},
             std::tuple{"u1", "f", 0min, false},
         }) {
        manager.grant_upgrade("u1", export_key);
        clock.now += later;
        EXPECT_EQ(manager.take_upgrade_grant(user_id, SecureString(given)), is_allowed);
        // A refused attempt uses the grant up too.
        EXPECT_FALSE(manager.take_upgrade_grant("u1", export_key));
    }
}

TEST(AccountScope, GoesThroughAllHoldingsInOrderWhateverHappensInOne) {
    AccountScope scope;
    std::vector<int> order;
    std::vector<std::string> closed;
    // Registered from the last step to the first, so that the ascending order below can only come
    // from the steps themselves.
    for (int i = static_cast<int>(ResetStep::spare_window); i >= 0; --i)
        scope.on_reset(static_cast<ResetStep>(i), [&, i](OwnerChange& change) {
            // Noted before the throw, so that the failing step counts as reached. The steps after
            // it must still run.
            order.push_back(i);
            if (i == static_cast<int>(ResetStep::sessions))
                throw std::runtime_error("broken");
            // All callbacks of a reset share one change: this step leaves the closed sessions in
            // it, and the watchers' step reads them later. Were the two steps swapped, closed
            // would stay empty.
            if (i == static_cast<int>(ResetStep::file_sessions))
                change.closed_file_sessions = {"s1"};
            if (i == static_cast<int>(ResetStep::file_watchers))
                closed = change.closed_file_sessions;
        });
    scope.reset(1, {});
    EXPECT_EQ(order, (std::vector<int>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
    EXPECT_EQ(closed, std::vector<std::string>{"s1"});
}

TEST(StaleOwner, IsTheTextOfACommandsFailure) {
    auto store = []() -> Result<void, StaleOwner> { return Fail(StaleOwner()); };
    auto command = [&]() -> Result<int, std::string> {
        // TRY leaves the command with the store's error, which becomes text because the command's
        // error type is a string.
        TRY(store());
        return 1;
    };
    EXPECT_EQ(command().error(),
              "The signed-in account changed while this operation was running; its result was discarded");
}

} // namespace
} // namespace velith::key_manager
