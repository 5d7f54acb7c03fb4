/*
 * Checks that purging an account removes its rows from the whole schema in one piece, and what may
 * be wiped given the accounts that still have rows. The tables are read from the live schema, so
 * the purge is measured against what the database really holds and not against a list kept here.
 * all_rows() turns the owners and metadata keys into texts, and the first test compares such
 * snapshots from before and after.
 */
#include "cache/account_registry/account_rows.h"
#include "cache/connection/connection.h"
#include "cache/schema/write_guards.h"
#include "support/cache_rows.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

using Texts = std::vector<std::string>;

class AccountRows : public testing::Test {
  protected:
    AccountRows() { EXPECT_TRUE(prepare_cache_connection(database_)); }

    // Every table of the schema that holds rows of accounts, with the column that names the account.
    std::vector<std::pair<std::string, std::string>> owned_tables() {
        std::vector<std::pair<std::string, std::string>> tables;
        const auto rows =
            database_
                .rows<std::string, bool>(
                    "SELECT name, EXISTS (SELECT 1 FROM pragma_table_info(sqlite_master.name) AS "
                    "info WHERE info.name = 'cacheOwnerUserId') FROM sqlite_master "
                    "WHERE type = 'table' AND EXISTS (SELECT 1 FROM "
                    "pragma_table_info(sqlite_master.name) AS info "
                    "WHERE info.name IN ('cacheOwnerUserId', 'userId'))")
                .value();
        // A table with both columns is listed under cacheOwnerUserId. There userId may name
        // somebody other than the owner of the row.
        for (const auto& [table, is_synced] : rows)
            tables.emplace_back(table, is_synced ? "cacheOwnerUserId" : "userId");
        return tables;
    }

    Texts all_rows() {
        Texts rows;
        for (const auto& [table, owner] : owned_tables())
            for (const auto& account :
                 database_.rows<std::string>(fmt::format("SELECT {} FROM {} ORDER BY 1", owner, table))
                     .value())
                rows.push_back(table + " " + account);
        for (const auto& key :
             database_.rows<std::string>("SELECT key FROM cache_metadata ORDER BY 1").value())
            rows.push_back(key);
        return rows;
    }

    support::TemporaryFolder folder_;
    Database database_ = open_with_key(folder_ / "cache.db", CacheKey(32)).value();
};

TEST_F(AccountRows, GoFromEveryTableOrFromNone) {
    const auto tables = owned_tables();
    // A new table with an owner column changes this number, which is the reminder to include it in
    // the purge.
    EXPECT_EQ(tables.size(), 20u);
    for (const auto& [table, owner] : tables)
        support::add_row(database_, table, {{owner, "u2"}});
    // These keys look similar but must stay. An account is matched by the whole second part of a
    // key, so "u1" alone, "a:u12" and "a:b:u1" don't belong to u1, while "dek_floor:u1:2" does.
    const Texts kept = {"u1", "plain", "personal_sync_mode:u2", "a:u12", "a:b:u1", "kt_seen:u2:x"};
    for (const auto& key : kept)
        support::add_row(database_, "cache_metadata", {{"key", key}});
    const Texts others = all_rows();

    for (const auto& [table, owner] : tables)
        support::add_row(database_, table, {{owner, "u1"}});
    for (const std::string key : {"personal_sync_mode:u1", "dek_floor:u1:2", "kt_seen:u1"})
        support::add_row(database_, "cache_metadata", {{"key", key}});
    const Texts everybodys = all_rows();

    // Makes the purge fail at one table among many. The snapshot after it must still equal
    // everybodys, which shows that deletions made before the failure were rolled back.
    support::run(database_, "CREATE TEMP TRIGGER no BEFORE DELETE ON local_vault "
                            "BEGIN SELECT RAISE(ABORT, 'no'); END");
    EXPECT_EQ(purge_account_in_conn(database_, "u1").error().detail(),
              "Purge failed (DELETE FROM local_vault WHERE userId = ?1): no");
    EXPECT_EQ(all_rows(), everybodys);
    support::run(database_, "DROP TRIGGER no");
    EXPECT_TRUE(purge_account_in_conn(database_, "u1"));
    EXPECT_EQ(all_rows(), others);
    EXPECT_TRUE(purge_account_in_conn(database_, "u1"));
    // An older state of the log would bring the account back.
    EXPECT_EQ(file_size(folder_ / "cache.db-wal"), 0u);
}

TEST_F(AccountRows, DecideWhatMayBeWiped) {
    using enum WipeScope;
    // A row with an empty owner belongs to no account, so it doesn't keep the wipe from covering
    // everything.
    support::add_row(database_, "sync_queue", {{"cacheOwnerUserId", ""}});
    EXPECT_EQ(wipe_scope(database_, {}, false), everything);
    EXPECT_EQ(wipe_scope(database_, {}, true), nothing);
    EXPECT_EQ(wipe_scope(database_, "u1", false), everything);
    EXPECT_EQ(wipe_scope(database_, "u1", true), account);
    support::add_row(database_, "local_vault", {{"userId", "u1"}});
    EXPECT_EQ(wipe_scope(database_, "u1", false), everything);
    // Ids are compared with their case: the row of u1 is a stranger's for U1, so only the
    // account's own part may go.
    EXPECT_EQ(wipe_scope(database_, "U1", false), account);
    EXPECT_EQ(wipe_scope(database_, {}, false), nothing);
}

} // namespace
} // namespace velith::cache
