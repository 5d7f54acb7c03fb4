/*
 * Checks the sessions that let a device remember a user. Storing one also sets the remembered mark
 * on the user's account, and deleting it clears the mark, with both changes made together or not
 * at all. The session row has a MAC that loading verifies, so an edited row is refused as corrupt.
 */
#include "cache/secure_state/local_accounts.h"
#include "cache/secure_state/remembered_sessions.h"
#include "support/cache_rows.h"
#include "support/test_cache.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

class RememberedSessions : public testing::Test {
  protected:
    // The account must exist before a session is stored, or there would be no mark to observe. A
    // constructor can't use ASSERT, hence EXPECT.
    RememberedSessions() {
        const LocalAccountRow account{.userId = "u1", .emailLookupHash = "h", .status = "active"};
        EXPECT_TRUE(write_authenticated_row(cache_.database, row_sql<LocalAccountRow>().insert, account,
                                            cache_.keys));
    }

    auto store(const RememberedSessionRecord& session) {
        return store_remembered_session_in_conn(cache_.database, cache_.keys, session);
    }

    auto load(const std::string& user_id) {
        return load_verified_remembered_session(cache_.database, cache_.keys, user_id);
    }

    bool account_is_remembered() {
        // Looks at the first account listed, which is enough because the fixture adds just u1.
        return load_local_accounts(cache_.database, cache_.keys).value().at(0).remembered;
    }

    void run(const std::string& statement) { support::run(cache_.database, statement); }

    support::TestCache cache_;
};

TEST_F(RememberedSessions, ComeAndGoTogetherWithTheAccountsMark) {
    EXPECT_FALSE(load("u1").value());
    ASSERT_TRUE(store({"u1", "old", "n", 1, 1}));
    // Storing again replaces the session. The text isn't valid Base64 and still comes back as it
    // was, so it isn't decoded on the way.
    ASSERT_TRUE(store({"u1", "no Base64", "n", 2, 3}));
    // A missing account doesn't prevent storing; there is simply no mark to set.
    ASSERT_TRUE(store({"u2", "without an account", "n", 1, 1}));
    EXPECT_EQ(
        json::to_text(load("u1").value()),
        R"({"userId":"u1","encryptedDekLocal":"no Base64","sekNonce":"n","dekVersion":2,"createdAt":3})");
    EXPECT_TRUE(account_is_remembered());

    // Lets the update of the account fail in the middle of the deletion. RAISE(FAIL) doesn't undo
    // earlier changes by itself, so the session is still there afterwards only if the deletion
    // takes back its own work.
    run("CREATE TRIGGER t BEFORE UPDATE ON local_accounts BEGIN SELECT RAISE(FAIL, 'x'); END");
    EXPECT_FALSE(delete_remembered_session_in_conn(cache_.database, cache_.keys, "u1"));
    EXPECT_TRUE(load("u1").value());
    run("DROP TRIGGER t");
    ASSERT_TRUE(delete_remembered_session_in_conn(cache_.database, cache_.keys, "u1"));
    EXPECT_FALSE(load("u1").value());
    EXPECT_FALSE(account_is_remembered());
}

TEST_F(RememberedSessions, AreRefusedOnceChangedByOthers) {
    // Each column of the session is changed in turn, the MAC itself included, so none of them can
    // be altered unnoticed.
    for (const std::string change : {"userId = 'u2'", "encryptedDekLocal = 'x'", "sekNonce = 'x'",
                                     "dekVersion = 2", "createdAt = 2", "mac = ''"}) {
        ASSERT_TRUE(store({"u1", "a", "b", 1, 1}));
        run("UPDATE remembered_sessions SET " + change);
        // The first change moves the row to u2, and it has to be looked up there. Under u1 there
        // would be no row, and so no error.
        EXPECT_EQ(load(change.starts_with("userId") ? "u2" : "u1").error().kind(),
                  CacheError::Kind::Corruption)
            << change;
        // Removes the altered row, which may now be under u2, so that the next change starts from
        // a single fresh session.
        run("DELETE FROM remembered_sessions");
    }
}

} // namespace
} // namespace velith::cache
