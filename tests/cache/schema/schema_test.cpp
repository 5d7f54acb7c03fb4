/*
 * Checks that initialize_schema builds the cache's tables in an empty file, adds missing tables
 * and columns to an existing one, and stamps the version kept in SQLite's user_version. A second
 * call must leave alone what is already there, and a failing call must leave no trace.
 * needs_schema_reset looks at the version and the tables together, and has to be asked first,
 * since initialize_schema changes both.
 */
#include "cache/connection/connection.h"
#include "cache/schema/schema.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

class Schema : public testing::Test {
  protected:
    std::int64_t count(const std::string& from) {
        // The argument is pasted after FROM and so may bring its own WHERE. The first value()
        // opens the result of the query, the second the row, which may be absent.
        return database_.row<std::int64_t>("SELECT count(*) FROM " + from).value().value();
    }

    support::TemporaryFolder folder_;
    // Opening makes no tables; each test decides what the file holds before initialize_schema
    // runs. The folder must be declared first because this line uses its path.
    Database database_ = open_with_key(folder_ / "cache.db", CacheKey(32)).value();
};

TEST_F(Schema, IsMadeOnceAndThenLeftAlone) {
    EXPECT_FALSE(needs_schema_reset(database_).value());
    ASSERT_TRUE(initialize_schema(database_));
    EXPECT_EQ(read_schema_version(database_), 3);
    EXPECT_EQ(count("sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%'"), 22);
    // Indexes that SQLite makes itself for PRIMARY KEY and UNIQUE have no SQL text, so the
    // condition counts just those created by a statement.
    EXPECT_EQ(count("sqlite_master WHERE type = 'index' AND sql IS NOT NULL"), 47);
    EXPECT_EQ(tables_with_column(database_, "cacheOwnerUserId")->size(), 14u);
    EXPECT_EQ(primary_key_columns(database_, "cache_encrypted_host"),
              (std::vector<std::string>{"cacheOwnerUserId", "id", "source"}));
    EXPECT_EQ(table_columns(database_, "cache_metadata"), (std::vector<std::string>{"key", "value"}));
    // An unknown table gives an empty list and not an error.
    EXPECT_EQ(table_columns(database_, "nothing"), std::vector<std::string>());

    ASSERT_TRUE(mark_bound_wraps(database_));
    // Overwriting the value makes a second mark_bound_wraps visible: if it wrote its entry again,
    // other would be gone.
    ASSERT_TRUE(database_.run_batch("UPDATE cache_metadata SET value = 'other'; DROP TABLE sync_queue"));
    // SQLite raises this number with each change of the schema, so it tells whether a statement
    // took effect or found its object already there. It is read after the DROP, which counts as a
    // change as well.
    const auto changes = database_.row<std::int64_t>("PRAGMA schema_version").value();
    ASSERT_TRUE(initialize_schema(database_));
    ASSERT_TRUE(mark_bound_wraps(database_));
    EXPECT_EQ(count("sync_queue"), 0);
    EXPECT_EQ(count("cache_metadata WHERE value = 'other'"), 1);
    // One table and its six indexes came back, and nothing else was touched.
    EXPECT_EQ(database_.row<std::int64_t>("PRAGMA schema_version").value(), *changes + 7);
}

TEST_F(Schema, GetsTheColumnsThatCameLater) {
    ASSERT_TRUE(initialize_schema(database_));
    constexpr std::string_view table = "cache_user_host_auth_overrides";
    const auto columns = table_columns(database_, table);
    // The row is inserted while both columns are missing, to show what existing rows get when the
    // columns return.
    ASSERT_TRUE(
        database_.run_batch("ALTER TABLE cache_user_host_auth_overrides DROP COLUMN addressHash;"
                            "ALTER TABLE cache_user_host_auth_overrides DROP COLUMN beforeStored;"
                            "INSERT INTO cache_user_host_auth_overrides (hostId, identityId, updatedAt) "
                            "VALUES ('h', 'i', 1)"));
    ASSERT_TRUE(initialize_schema(database_));
    // The comparison includes the order. ALTER TABLE appends new columns at the end, so the
    // repaired table matches a fresh one only if these columns come last there, in the same
    // sequence.
    EXPECT_EQ(table_columns(database_, table), columns);
    EXPECT_EQ(count("cache_user_host_auth_overrides WHERE addressHash IS NULL AND beforeStored = 0"), 1);
}

TEST_F(Schema, DecidesByVersionAndTablesWhetherAFileIsTooOld) {
    struct Case {
        int version;
        bool has_records;
        bool too_old;
        int version_after;
    };

    // Version 2 appears twice: without tables there is nothing to reset, with them the file is too
    // old. Version 7 is newer than the current 3; it is neither reset nor stamped down.
    for (const auto& [version, has_records, too_old, version_after] : {
             Case{0, false, false, 3},
             Case{2, false, false, 3},
             Case{2, true, true, 3},
             Case{-1, true, true, 3},
             Case{3, true, false, 3},
             Case{7, true, false, 7},
         }) {
        SCOPED_TRACE(version);
        // Adding 10 for files with tables gives each case a file of its own. Both cases of version
        // 2 would otherwise share one, and become 2 and 12 here.
        auto database = open_with_key(folder_ / std::to_string(version + 10 * has_records), CacheKey(32));
        ASSERT_TRUE(database->run_batch("PRAGMA user_version = " + std::to_string(version)));
        if (has_records)
            ASSERT_TRUE(initialize_schema(*database));
        // initialize_schema has just raised an older version to 3, so the number under test must
        // be put back.
        ASSERT_TRUE(database->run_batch("PRAGMA user_version = " + std::to_string(version)));
        EXPECT_EQ(needs_schema_reset(*database), too_old);
        ASSERT_TRUE(initialize_schema(*database));
        // The stamp is set even on a file that was judged too old, so the judgement is lost once
        // this call has run.
        EXPECT_EQ(read_schema_version(*database), version_after);
    }
}

TEST_F(Schema, IsNotStampedOnAFileThatItDoesNotFit) {
    // A table of this name exists but lacks the columns that the schema builds on, so the setup
    // fails partway.
    ASSERT_TRUE(database_.run_batch("CREATE TABLE sync_state (id text)"));
    const auto made = initialize_schema(database_);
    ASSERT_FALSE(made);
    EXPECT_EQ(made.error().kind(), CacheError::Kind::Migration);
    EXPECT_EQ(read_schema_version(database_), 0);
    // The one table left is the one made above: those created before the failure were taken back
    // with it.
    EXPECT_EQ(count("sqlite_master WHERE type = 'table'"), 1);
}

} // namespace
} // namespace velith::cache
