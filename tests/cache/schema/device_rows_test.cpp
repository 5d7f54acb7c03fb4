/*
 * Checks how rows that belong to one device are carried from an old cache into a new one. SQL
 * batches fill the two databases, read_device_rows collects the rows of the old one into groups,
 * and write_device_rows puts them into the new one. A group that fails is reported in the outcome
 * while the others go on, so the tests look at the list of failures as well as at the tables. The
 * last test narrows the collected rows in memory by group and by account before anything would be
 * written.
 */
#include "cache/connection/connection.h"
#include "cache/schema/device_rows.h"
#include "cache/schema/schema.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

using Texts = std::vector<std::string>;

class DeviceRows : public testing::Test {
  protected:
    Database with_schema(const char* name) {
        auto database = open_with_key(folder_ / name, CacheKey(32)).value();
        // EXPECT is needed here because the ASSERT macros return without a value and so don't
        // compile in a function that returns a Database.
        EXPECT_TRUE(initialize_schema(database));
        return database;
    }

    static void run(Database& database, const std::string& statements) {
        const auto done = database.run_batch(statements);
        // A failed ASSERT leaves this helper alone, not the test that called it, so later steps
        // still run against a database that lacks these rows.
        ASSERT_TRUE(done) << done.error().text;
    }

    // The groups that failed.
    static Texts carry(Database& from, Database& to, bool keep_existing) {
        // The read must succeed, or value() has nothing to give. A conflict within a group doesn't
        // make the outcome itself an error; it appears in the outcome's list of failed groups.
        const auto outcome = write_device_rows(to, read_device_rows(from).value(), keep_existing);
        EXPECT_TRUE(outcome);
        Texts failed;
        for (const auto& [group, error] : outcome->failed)
            failed.push_back(group + ": " + error.detail());
        return failed;
    }

    // Members are built in the order of their declaration, and with_schema needs the folder's
    // path, so the folder must stay above the databases. Destruction runs the other way and closes
    // both databases before the folder goes.
    support::TemporaryFolder folder_;
    Database old_ = with_schema("old");
    Database new_ = with_schema("new");
};

// These are the beginnings of INSERT statements; each test adds its own VALUES, in the order of
// the columns named here.
constexpr const char* account = "INSERT INTO local_accounts (userId, emailLookupHash, lastUsedAt, mac) ";
constexpr const char* queue =
    "INSERT INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, "
    "createdAt) ";
constexpr const char* folder =
    "INSERT INTO cache_encrypted_folder (id, cacheOwnerUserId, source, encryptedCek, cekNonce, "
    "encryptedPayload, payloadNonce, payloadAad, createdAt, updatedAt) ";

TEST_F(DeviceRows, MoveWithTheirValuesWhileSyncedRowsStay) {
    // The blob x'00ff' and the fraction 1.5 show that values keep their storage type: one passed
    // through text or an integer would no longer equal the original below. The cloud row f2 is
    // there to be left behind.
    run(old_, std::string(folder) + "VALUES ('f1', 'u1', 'device', 'a', 'b', x'00ff', '', '', 1.5, 2), "
                                    "('f2', 'u1', 'cloud', 'a', 'b', 'c', '', '', 1, 2)");
    // Row 8 is deleted again, so the highest id still present is 7 while the table's counter
    // stands at 8. The last check of this test depends on that difference.
    run(old_, std::string(queue) +
                  "VALUES (7, 'u1', 'create', 'host', 'h1', 1), (8, 'u1', 'x', 'y', 'z', 1); "
                  "DELETE FROM sync_queue WHERE id = 8");
    run(old_, "INSERT INTO cache_metadata VALUES ('last_full_sync', '1'), ('last_full_sync:u1', '1'), "
              "('personal_sync_mode:u1', 'off'), ('dek_floor:u1', '4')");
    // The new cache already has this key with a lower value. The carried 4 replaces it although
    // keep_existing is false, so a metadata entry doesn't conflict in the way an account row does.
    run(new_, "INSERT INTO cache_metadata VALUES ('dek_floor:u1', '1')");
    // This count is narrower than what is carried: it gives 1 here, while the writing below
    // restores 4 rows.
    EXPECT_EQ(count_device_rows(old_, "u1"), 1);

    const auto outcome = write_device_rows(new_, read_device_rows(old_).value(), false);
    ASSERT_TRUE(outcome);
    EXPECT_TRUE(outcome->failed.empty());
    // The four are folder f1, queue row 7 and the two metadata entries personal_sync_mode and
    // dek_floor. The last_full_sync entries aren't carried, and the id counter isn't counted as a
    // row.
    EXPECT_EQ(outcome->restored, 4);
    const std::string entries = "SELECT * FROM cache_encrypted_folder WHERE source = 'device'";
    EXPECT_EQ(new_.rows<SqlRow>("SELECT * FROM cache_encrypted_folder").value(),
              old_.rows<SqlRow>(entries).value());
    EXPECT_EQ(new_.rows<SqlRow>("SELECT * FROM sync_queue").value(),
              old_.rows<SqlRow>("SELECT * FROM sync_queue").value());
    EXPECT_EQ(new_.rows<std::string>("SELECT key || '=' || value FROM cache_metadata ORDER BY key").value(),
              (Texts{"dek_floor:u1=4", "personal_sync_mode:u1=off"}));
    // An id is never given twice, not even that of a row that is gone.
    run(new_,
        "INSERT INTO sync_queue (operation, entityType, entityId, createdAt) VALUES ('a', 'b', 'c', 1)");
    // Had the counter started again from the carried row 7, this id would be 8, which the old
    // cache had already given out.
    EXPECT_EQ(new_.last_insert_rowid(), 9);
}

TEST_F(DeviceRows, FailByGroup) {
    // Account u2 will exist in both caches and u1 in the old one alone. This shows whether a
    // conflict on one row also holds back its neighbour.
    run(old_, std::string(account) + "VALUES ('u1', 'old', 1, ''), ('u2', 'old', 1, '')");
    run(old_, std::string(queue) + "VALUES (1, 'u1', 'create', 'host', 'h1', 1)");
    run(old_, "INSERT INTO local_user_state (userId, updatedAt) VALUES ('u1', 1)");
    run(new_, std::string(account) + "VALUES ('u2', 'new', 1, '')");

    EXPECT_EQ(carry(old_, new_, false),
              Texts{"local_accounts: Failed to restore a device row: UNIQUE constraint "
                    "failed: local_accounts.userId"});
    const std::string accounts = "SELECT userId || emailLookupHash FROM local_accounts ORDER BY userId";
    // Account u1 had no conflict of its own, yet it is missing: a group is carried whole or not at
    // all. The row of local_user_state below arrives because it belongs to another group.
    EXPECT_EQ(new_.rows<std::string>(accounts).value(), Texts{"u2new"});
    EXPECT_EQ(new_.rows<std::string>("SELECT userId FROM local_user_state").value(), Texts{"u1"});

    // In a cache in use what is there stays, and counts as carried.
    EXPECT_EQ(carry(old_, new_, true), Texts{});
    // With keep_existing the row u2 of the new cache wins and just the absent u1 is added. The
    // queue and user state rows carried by the first call are met again unchanged, and they cause
    // no failure.
    EXPECT_EQ(new_.rows<std::string>(accounts).value(), (Texts{"u1old", "u2new"}));
    // But another change under the same number isn't the same change.
    run(new_, "UPDATE sync_queue SET entityId = 'h2'");
    // Both caches now have a queue row 1, with h1 in the old and h2 in the new. Keeping the
    // present row silently would lose the old change, so differing content is reported as a
    // failure.
    EXPECT_EQ(carry(old_, new_, true),
              Texts{"sync_queue: A row of sync_queue cannot be carried: the cache holds another row in its "
                    "place, or the row lacks a column the cache requires"});
    EXPECT_EQ(new_.rows<std::string>("SELECT entityId FROM sync_queue").value(), Texts{"h2"});
}

TEST_F(DeviceRows, FitTablesThatHaveChanged) {
    // The old local_user_state has a column the new table doesn't know, and its row still arrives
    // without it. The old device_state lacks a column that the new table requires, so its row
    // can't be stored.
    run(old_, "DROP TABLE local_user_state; DROP TABLE device_state; "
              "CREATE TABLE local_user_state (userId, gone, updatedAt); "
              "INSERT INTO local_user_state VALUES ('u1', 'x', 1); "
              "CREATE TABLE device_state (singletonId, updatedAt); INSERT INTO device_state VALUES (1, 1)");
    run(old_, "INSERT INTO account_registry VALUES ('u1', '', '', NULL, NULL, NULL, 1, '')");
    // With its table gone, the group fails when the statement is prepared, before a row is tried.
    // That is why the message differs from the one for device_state.
    run(new_, "DROP TABLE account_registry");
    const auto failed = carry(old_, new_, false);
    // ASSERT stops the test here if the number is wrong, as the next lines index the list.
    ASSERT_EQ(failed.size(), 2u);
    EXPECT_TRUE(failed[0].starts_with("device_state: Failed to restore a device row: NOT NULL")) << failed[0];
    EXPECT_TRUE(failed[1].starts_with("account_registry: Failed to prepare device row restore")) << failed[1];
    EXPECT_EQ(new_.rows<std::string>("SELECT userId FROM local_user_state").value(), Texts{"u1"});
}

TEST_F(DeviceRows, CanBeLimitedToGroupsAndAccounts) {
    run(old_, std::string(account) + "VALUES ('u1', '', 1, '')");
    // The id u10 begins with u1, so a comparison by prefix would drop too much.
    run(old_, std::string(queue) + "VALUES (1, 'u1', 'a', 'b', 'c', 1), (2, 'u10', 'a', 'b', 'c', 1)");
    // Both rows now have userId u1 but different owners. Dropping u1 later removes one of them, so
    // a queue row's account is taken from cacheOwnerUserId.
    run(old_, "UPDATE sync_queue SET userId = 'u1'");
    // The account of a metadata key is the part after the first colon. Dropping u1 therefore
    // removes dek_floor:u1 and team_chain_pin:u1:t, and leaves dek_floor:u10, the bare u1 and
    // x:y:u1.
    run(old_, "INSERT INTO cache_metadata VALUES ('dek_floor:u1', ''), ('team_chain_pin:u1:t', ''), "
              "('dek_floor:u10', ''), ('u1', ''), ('x:y:u1', '')");
    auto described = [](const CarriedDeviceRows& rows) {
        std::string text;
        for (const auto& table : rows.tables)
            text += table.group + " " + std::to_string(table.rows.size()) + "; ";
        return text;
    };

    auto rows = read_device_rows(old_).value();
    rows.retain_groups({"sync_queue", "*"});
    // With the star in the list, groups that aren't named are kept too.
    EXPECT_EQ(described(rows), "sync_queue 2; local_accounts 1; metadata 5; ");
    rows.drop_accounts({"u1"});
    // The one account row is gone, and its table disappears from the list with it instead of
    // staying with 0 rows.
    EXPECT_EQ(described(rows), "sync_queue 1; metadata 3; ");
    rows.retain_groups({"sync_queue", "other"});
    EXPECT_EQ(described(rows), "sync_queue 1; ");
    rows.retain_groups({});
    EXPECT_EQ(described(rows), "");
    // Counters aren't filtered with the groups: one is left even when no group is.
    EXPECT_EQ(rows.counters.size(), 1u);

    for (const char* group : {"*", "device rows", "metadata", "id counters", "sync_queue", "local_vault"})
        EXPECT_TRUE(is_known_group(group)) << group;
    // The name of a cache table isn't in itself the name of a group.
    EXPECT_FALSE(is_known_group("cache_encrypted_host"));
}

} // namespace
} // namespace velith::cache
