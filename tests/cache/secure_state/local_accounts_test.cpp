/*
 * Checks the accounts that a device knows: finding one by email, listing them and keeping their
 * rows authenticated. Rows go in through write_authenticated_row, which seals them with the
 * cache's keys, and reading verifies that seal. The listing skips a row that fails while the
 * lookup by email reports it, and recompute_local_account_mac makes a changed row valid again. The
 * teams a user selected are kept in a table of their own, which is written and read without keys.
 */
#include "cache/row_mac/row_kinds.h"
#include "cache/secure_state/local_accounts.h"
#include "cache/secure_state/local_user_state.h"
#include "support/cache_rows.h"
#include "support/test_cache.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

TEST(EmailLookupHash, IsTheSameForGoodHoweverTheAddressIsTyped) {
    CachedDeviceKeys keys;
    keys.account_mac_key = test::counting_key();
    // The literal pins the result for this key. Hashes are stored with the accounts, so a changed
    // computation would no longer find those already saved.
    const std::string hash = "FqBwWLEByBmx08tr8CDl+vjA0Dbap1RpqLN61+0UYm0=";
    // Spaces around the address and the case of ASCII letters don't matter.
    EXPECT_EQ(email_lookup_hash(keys, " User@Example.COM "), hash);
    EXPECT_EQ(email_lookup_hash(keys, "user@example.com"), hash);
    // Letters outside ASCII keep their case, so these count as two addresses.
    EXPECT_NE(email_lookup_hash(keys, "é@example.com"), email_lookup_hash(keys, "É@example.com"));
}

class LocalAccounts : public testing::Test {
  protected:
    void add(const std::string& user_id, std::int64_t last_used_at, const std::string& status = "active") {
        // The email is derived from the id, so account u1 is found under u1@x.
        const LocalAccountRow row{.userId = user_id,
                                  .emailLookupHash = email_lookup_hash(cache_.keys, user_id + "@x"),
                                  .lastUsedAt = last_used_at,
                                  .offlineExpiresAt = 5,
                                  .status = status};
        ASSERT_TRUE(
            write_authenticated_row(cache_.database, row_sql<LocalAccountRow>().insert, row, cache_.keys));
    }

    // Gives the ids in the order of the listing, each followed by a space. An account that was
    // left out simply doesn't appear.
    std::string listed() {
        std::string users;
        for (const auto& account : load_local_accounts(cache_.database, cache_.keys).value())
            users += account.userId + " ";
        return users;
    }

    auto lookup(std::string_view email) {
        return lookup_user_id_by_email(cache_.database, cache_.keys, email);
    }

    void run(const std::string& statement) { support::run(cache_.database, statement); }

    support::TestCache cache_;
};

TEST_F(LocalAccounts, AreListedWithWhatTheDeviceHasOfThem) {
    add("u1", 1);
    add("u2", 2, "suspended");
    // This row in another table is what turns hasOfflineSession true for u1; the account row
    // itself is unchanged.
    support::add_row(cache_.database, "offline_sessions", {{"userId", "u1"}});
    // The account used last comes first, so u2 with time 2 stands before u1 with time 1. A
    // suspended account is listed too.
    EXPECT_EQ(json::to_text(load_local_accounts(cache_.database, cache_.keys).value()),
              R"([{"userId":"u2","hasOfflineSession":false,"offlineExpiresAt":5,"remembered":false,)"
              R"("status":"suspended"},)"
              R"({"userId":"u1","hasOfflineSession":true,"offlineExpiresAt":5,"remembered":false,)"
              R"("status":"active"}])");
    EXPECT_EQ(lookup(" U1@X"), "u1");
    // An empty address is an ordinary miss and not an error.
    EXPECT_EQ(lookup(""), std::nullopt);
}

TEST_F(LocalAccounts, SayWhichStepOfTheirListingFailed) {
    // Each call runs the listing anew, so the same lambda shows the failure that belongs to the
    // table's present state.
    const auto failure = [&] { return load_local_accounts(cache_.database, cache_.keys).error().display(); };
    add("u1", 1);
    // Text in a number column is found only while rows are read. A missing table, as below,
    // already stops the preparation of the query.
    run("UPDATE local_accounts SET lastUsedAt = 'never'");
    EXPECT_TRUE(failure().contains("Failed to read local accounts: ")) << failure();
    run("DROP TABLE local_accounts");
    EXPECT_TRUE(failure().contains("Failed to prepare local account query: ")) << failure();
}

TEST_F(LocalAccounts, AreLeftOutOnceChangedByOthers) {
    add("u1", 1);
    add("u2", 2);
    // The edit leaves the MAC as it was, so the row no longer matches it.
    run("UPDATE local_accounts SET remembered = 1 WHERE userId = 'u1'");
    EXPECT_EQ(listed(), "u2 ");
    // For the same row the listing stays silent, but whoever asks for this very account learns
    // that it is corrupt.
    EXPECT_EQ(lookup("u1@x").error().kind(), CacheError::Kind::Corruption);
    // The new MAC covers whatever the row holds now, including the edited value. Calling it
    // therefore means vouching for the current content.
    ASSERT_TRUE(recompute_local_account_mac(cache_.database, cache_.keys, "u1"));
    EXPECT_EQ(listed(), "u2 u1 ");
    EXPECT_EQ(lookup("u1@x"), "u1");
    // An unknown user is no error, and no row is made for one.
    ASSERT_TRUE(recompute_local_account_mac(cache_.database, cache_.keys, "u3"));
    EXPECT_EQ(listed(), "u2 u1 ");
}

TEST_F(LocalAccounts, HaveTheirTeamsApart) {
    ASSERT_TRUE(store_local_user_state_in_conn(cache_.database, {"u1", "[ 1]", "t1", 1}));
    // The second writing replaces the whole row: the absent team clears t1 instead of leaving it.
    // The space within the JSON text survives, so the text is stored without being rewritten.
    ASSERT_TRUE(store_local_user_state_in_conn(cache_.database, {"u1", "[ 2]", std::nullopt, 2}));
    EXPECT_EQ(json::to_text(load_local_user_state(cache_.database, "u1").value()),
              R"({"userId":"u1","selectedTeamIdsJson":"[ 2]","lastTeamId":null,"updatedAt":2})");
    EXPECT_FALSE(load_local_user_state(cache_.database, "u2").value());
}

} // namespace
} // namespace velith::cache
