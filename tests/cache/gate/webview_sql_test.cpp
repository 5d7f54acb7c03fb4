/*
 * Runs SQL the way the page does, through run_webview_sql and run_webview_sql_batch, and compares
 * the JSON answer or the failure's text. A statement meets several barriers in turn: a check of
 * its text, then SQLite's compiler with an authorizer installed, then triggers that guard single
 * rows. The two failure texts tell the first barrier from the later ones. Calls made directly on
 * database_ stand for the back end, which passes the authorizer by and may write rows that the
 * page may not.
 */
#include "cache/connection/connection.h"
#include "cache/gate/sql_gate.h"
#include "cache/gate/webview_sql.h"
#include "cache/schema/write_guards.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

// The answer to a statement turned down for its text, to an unknown method, and to a batch started
// inside an open transaction.
constexpr const char* refused = "Cache is in an invalid state.";
// The answer when compiling, binding or running fails. The cause, such as a trigger's message,
// isn't passed on to the page.
constexpr const char* failed = "Cache operation failed.";

class WebviewSql : public testing::Test {
  protected:
    // Later tests count on these rows: two owners in sync_queue, and one plain and two guarded
    // keys in cache_metadata. Row 12 is the last one inserted, which is why later answers report
    // lastInsertRowid 12. The checks are EXPECT because ASSERT can't be used in a constructor.
    WebviewSql() {
        EXPECT_TRUE(prepare_cache_connection(database_));
        EXPECT_TRUE(database_.run_batch(
            "INSERT INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, createdAt) "
            "VALUES (1, 'u1', 'a', 'b', 'c', 1), (2, 'u2', 'a', 'b', 'c', 1);"
            "INSERT INTO cache_metadata (rowid, key, value) VALUES (10, 'plain', '1'), (11, 'dek_floor:u1', "
            "'3'), "
            "(12, 'team_chain_pin:u1:t', 'x')"));
    }

    // What the page gets: the answer as JSON, or the failure's text.
    std::string call(std::string_view sql, std::string_view method, std::string_view params = "[]") {
        const auto result =
            run_webview_sql(database_, sql, json::read<std::vector<JsonParam>>(params).value(), method);
        return result ? json::to_text(*result) : result.error().user_message();
    }

    support::TemporaryFolder folder_;
    // Declared after folder_, so the database is destroyed before the folder that holds its file.
    Database database_ = open_with_key(folder_ / "cache.db", CacheKey(32)).value();
};

TEST_F(WebviewSql, AnswersEveryKindOfValue) {
    // The boolean becomes 1, the number beyond 64-bit signed integers becomes a real, and the
    // object becomes JSON text with its keys sorted. A blob is answered in Base64, and infinity,
    // which JSON can't hold, as null.
    EXPECT_EQ(call("SELECT ?1 AS a, typeof(?2) AS b, ?3 AS c, x'00FF' AS d, 1e999 AS e", "all",
                   R"([true, 18446744073709551615, {"b":1,"a":2}])"),
              R"({"rows":[{"a":1,"b":"real","c":"{\"a\":2,\"b\":1}","d":"AP8=","e":null}],)"
              R"("columns":["a","b","c","d","e"],"rowsAffected":0,"lastInsertRowid":null})");
    // Of two columns with one name the row keeps the later value, here null, while columns lists
    // both. Text that isn't valid UTF-8 is answered as null.
    EXPECT_EQ(call("SELECT 1 AS id, 0.5 AS \"a\"\"b\", CAST(x'ff' AS TEXT) AS x, ?1 AS id", "get", "[null]"),
              R"({"rows":[{"a\"b":0.5,"id":null,"x":null}],"columns":["id","a\"b","x","id"],)"
              R"("rowsAffected":0,"lastInsertRowid":null})");
    // Empty text and an empty blob look alike in the answer, and a NUL character inside a text
    // doesn't cut it short.
    EXPECT_EQ(call("SELECT '' AS a, x'' AS b, ?1 AS c", "get", R"(["a long text with \"ü\"\u0000"])"),
              R"({"rows":[{"a":"","b":"","c":"a long text with \"ü\"\u0000"}],"columns":["a","b","c"],)"
              R"("rowsAffected":0,"lastInsertRowid":null})");
    EXPECT_EQ(call("SELECT id FROM sync_queue ORDER BY id", "get"),
              R"({"rows":[{"id":1}],"columns":["id"],"rowsAffected":0,"lastInsertRowid":null})");
    // Without a row the columns are still named.
    EXPECT_EQ(call("SELECT id FROM sync_queue WHERE 0", "get"),
              R"({"rows":[],"columns":["id"],"rowsAffected":0,"lastInsertRowid":null})");
}

TEST_F(WebviewSql, AnswersWithMillionsOfBytes) {
    const std::string text(100'000, 'x');
    ASSERT_TRUE(database_.execute("UPDATE sync_queue SET payload = ?1", text));
    std::string rows;
    // Six joined copies of a table with two rows give 2^6 = 64 rows, so the answer holds about 6.4
    // million bytes of text.
    for (int i = 0; i < 64; ++i)
        rows += (i ? ",{\"x\":\"" : "{\"x\":\"") + text + "\"}";
    // Compares with == inside EXPECT_TRUE, because EXPECT_EQ would print both huge texts on a
    // failure.
    EXPECT_TRUE(call("SELECT a.payload AS x FROM sync_queue AS a, sync_queue AS b, sync_queue AS c, "
                     "sync_queue AS d, sync_queue AS e, sync_queue AS f",
                     "all") ==
                R"({"rows":[)" + rows + R"(],"columns":["x"],"rowsAffected":0,"lastInsertRowid":null})");
}

TEST_F(WebviewSql, LetsThroughWhatTheSyncedTablesNeedAndNothingElse) {
    // The second value is the expected failure, or nullptr where rows must come back. The text
    // check wants a space right after SELECT, so a tab is refused. It understands string literals,
    // where FROM local_accounts does no harm, but it refuses the same words in a comment.
    const std::pair<const char*, const char*> statements[] = {
        {"select count(*) from sync_queue", nullptr},
        {"  SELECT * FROM \"SYNC_QUEUE\" JOIN [sync_state] ON 1  ;  -- done", nullptr},
        {"SELECT * FROM sync_queue WHERE payload = 'x'' FROM local_accounts'", nullptr},
        {"SELECT * FROM (SELECT 1)", nullptr},
        {"SELECT", refused},
        {"SELECT\t1", refused},
        {"WITH x AS (SELECT 1) SELECT * FROM x", refused},
        {"PRAGMA user_version", refused},
        {"DROP TABLE sync_queue", refused},
        {"SELECT * FROM local_accounts", refused},
        {"SELECT * FROM main.sync_queue", refused},
        {"SELECT * FROM sync_queue -- FROM local_accounts", refused},
        {"SELECT * FROM \"sync_queue", refused},
        {"SELECT * FROM \"\"", refused},
        // The authorizer isn't asked about the columns of these joins.
        {"SELECT * FROM sync_queue JOIN sync_state USING (id) NATURAL JOIN cache_metadata", nullptr},
        {"SELECT encryptedDek FROM (SELECT NULL AS encryptedDek) FULL JOIN(local_vault) USING (encryptedDek)",
         refused},
        {"SELECT kdfSalt FROM (SELECT NULL AS kdfSalt)NATURAL/**/RIGHT JOIN'LOCAL_vault'", refused},
        {"SELECT sql FROM (SELECT NULL AS sql) FULL JOIN(sqlite_schema) using(sql)", refused},
        {"SELECT name FROM (SELECT NULL AS name) FULL JOIN(pragma_table_list) USING (name)", failed},
        // What the text hides comes out when the statement is compiled.
        {"SELECT * FROM\nlocal_accounts", failed},
        {"SELECT * FROM sync_queue, local_accounts", failed},
        {"SELECT (SELECT count(*) FROM\tsqlite_master) FROM sync_queue", failed},
        {"SELECT * FROM sync_queue, pragma_key", failed},
        {"SELECT * FROM sync_queue, pragma_table_info('local_vault')", failed},
        {"SELECT sqlcipher_export('temp') FROM sync_queue", failed},
        {"SELECT 1; DELETE FROM sync_queue", failed},
    };
    for (const auto& [statement, failure] : statements) {
        const std::string answer = call(statement, "all");
        if (failure)
            EXPECT_EQ(answer, failure) << statement;
        else
            EXPECT_TRUE(answer.starts_with("{\"rows\":[")) << statement << ": " << answer;
    }
    EXPECT_EQ(call("SELECT 1 ", "values"), refused);
    // One value is too few for two placeholders.
    EXPECT_EQ(call("SELECT ?1, ?2 ", "all", "[1]"), failed);
    // A statement called with "run" fails once it yields a row. A SELECT without rows passes, as
    // ReportsNoWriteAsFailedThatWasDone shows.
    EXPECT_EQ(call("SELECT ?1 ", "run", "[1]"), failed);
    // The back end isn't asked.
    EXPECT_TRUE(database_.row<std::int64_t>("SELECT count(*) FROM local_accounts"));
}

TEST_F(WebviewSql, SaysWhenTheDiskIsFull) {
    // SQLite doesn't set the limit below the pages already in use, so the database stays usable
    // but can't grow. The blob of 1,000,000 bytes then has no room.
    ASSERT_TRUE(database_.run_batch("PRAGMA max_page_count = 1")); // no larger than it is now
    constexpr auto large = "UPDATE sync_queue SET payload = zeroblob(1000000)";
    constexpr auto full = "Cache operation failed. The disk is full.";
    EXPECT_EQ(call(large, "run"), full);
    // The back end's own write, explained by explain, has to end in the same text as the page's.
    EXPECT_EQ(explain("{}", database_.execute(large)).error().user_message(), full);
}

TEST_F(WebviewSql, GuardsOwnersAndWhatTheBackEndKeeps) {
    // True marks statements that must pass. The guarded prefix is matched exactly: 'kt-x' and
    // 'KT_x' pass while 'kt_seen:x' doesn't, so neither the underscore nor the case may be treated
    // as LIKE treats them. The REPLACE cases matter because a conflict removes the old row without
    // a DELETE. Replacing row 1 of sync_queue for u1 keeps its owner, but replacing row 2 for u1
    // would take it from u2.
    const std::pair<const char*, bool> statements[] = {
        {"INSERT INTO cache_metadata VALUES ('kt-x', ''), ('KT_x', '')", true},
        {"INSERT INTO cache_metadata VALUES ('plain', '2') ON CONFLICT (key) DO UPDATE SET value = "
         "excluded.value",
         true},
        {"UPDATE sync_queue SET cacheOwnerUserId = cacheOwnerUserId, operation = 'b'", true},
        {"INSERT OR REPLACE INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, "
         "createdAt) "
         "VALUES (1, 'u1', 'x', 'y', 'z', 1)",
         true},
        {"INSERT INTO cache_metadata VALUES ('kt_seen:x', '')", false},
        {"UPDATE cache_metadata SET key = 'share_x' WHERE key = 'plain'", false},
        {"UPDATE cache_metadata SET key = 'x' WHERE key LIKE 'dek%'", false},
        {"UPDATE cache_metadata SET value = '1' WHERE key = 'dek_floor:u1'", false},
        {"INSERT INTO cache_metadata VALUES ('dek_floor:u1', '1') ON CONFLICT DO UPDATE SET value = '1'",
         false},
        {"DELETE FROM cache_metadata", false},
        {"INSERT OR REPLACE INTO cache_metadata (rowid, key) VALUES (12, 'new')", false},
        {"INSERT OR REPLACE INTO cache_metadata (rowid, key, value) VALUES (12, 'a', 'b') "
         "ON CONFLICT (key) DO NOTHING ON CONFLICT (key) DO NOTHING",
         false},
        {"UPDATE sync_queue SET cacheOwnerUserId = 'u2' WHERE id = 1", false},
        {"INSERT OR REPLACE INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, "
         "createdAt) "
         "VALUES (2, 'u1', 'x', 'y', 'z', 1)",
         false},
    };
    // Both tables in three columns, ordered so that two snapshots can be compared directly.
    const std::string everything = "SELECT rowid, key, value FROM cache_metadata UNION ALL "
                                   "SELECT id, cacheOwnerUserId, operation FROM sync_queue ORDER BY 1, 2";
    for (const auto& [statement, passes] : statements) {
        // Taken anew for each statement, since those that pass change the rows.
        const auto before = database_.rows<SqlRow>(everything).value();
        const std::string answer = call(statement, "run");
        if (passes) {
            EXPECT_TRUE(answer.starts_with(R"({"rows":[],"columns":[],"rowsAffected":)"))
                << statement << answer;
            continue;
        }
        EXPECT_EQ(answer, failed) << statement;
        EXPECT_EQ(database_.rows<SqlRow>(everything).value(), before) << statement;
    }
    // The page can't even ask this much, but the triggers don't count on that.
    {
        // While as_page lives, direct calls run under the page's authorizer too, but give the
        // trigger's own text instead of the general one. Moving 'plain' to rowid 11 would push out
        // the guarded row dek_floor:u1.
        const auto as_page = WebviewSqlAuthorizer::install(database_);
        EXPECT_EQ(database_.run_batch("UPDATE OR REPLACE cache_metadata SET rowid = 11 WHERE key = 'plain'")
                      .error()
                      .text,
                  "this cache row is written by velith only");
        // SqlRow(1) is a row of one default value, not the number 1. Without the authorizer the
        // same column reads 1, and this difference lets a trigger tell who is writing.
        EXPECT_EQ(database_.rows<SqlValue>("SELECT yes FROM backend_writer").value(), SqlRow(1));
    }
    // With as_page gone, the back end may add and delete guarded keys.
    EXPECT_TRUE(database_.run_batch("INSERT INTO cache_metadata VALUES ('kt_x', ''); "
                                    "DELETE FROM cache_metadata WHERE key = 'dek_floor:u1'"));
    // The rule on owners holds for the back end as well.
    EXPECT_EQ(database_.run_batch("UPDATE sync_queue SET cacheOwnerUserId = 'u3'").error().text,
              "a cache row never changes its owner");
}

TEST_F(WebviewSql, PreparesAConnectionTwiceWithoutHarm) {
    const std::string guards = "SELECT count(*) FROM temp.sqlite_master WHERE type = 'trigger'";
    // The triggers live in the temp schema, so they belong to this connection and have to be set
    // up whenever one is opened. The constructor has prepared it once already; a second call may
    // add neither a trigger nor another row to backend_writer.
    EXPECT_EQ(database_.row<std::int64_t>(guards).value(), 14 + 3 + 3);
    ASSERT_TRUE(prepare_cache_connection(database_));
    EXPECT_EQ(database_.row<std::int64_t>(guards).value(), 14 + 3 + 3);
    EXPECT_EQ(database_.rows<std::int64_t>("SELECT yes FROM backend_writer").value(),
              std::vector<std::int64_t>{1});
}

TEST_F(WebviewSql, ReportsNoWriteAsFailedThatWasDone) {
    EXPECT_EQ(call("DELETE FROM sync_queue WHERE id = 1", "run"),
              R"({"rows":[],"columns":[],"rowsAffected":1,"lastInsertRowid":12})");
    // The DELETE before it changed one row, but a SELECT must answer 0 and not repeat that count.
    EXPECT_EQ(call("SELECT 1 WHERE 0", "run"),
              R"({"rows":[],"columns":[],"rowsAffected":0,"lastInsertRowid":12})");
    // RETURNING yields a row, which "run" doesn't take. The DELETE must then be undone, so row 2
    // is still there for the next call.
    EXPECT_EQ(call("DELETE FROM sync_queue RETURNING id", "run"), failed);
    EXPECT_EQ(database_.row<std::int64_t>("SELECT count(*) FROM sync_queue").value(), 1);
    EXPECT_EQ(call("DELETE FROM sync_queue RETURNING id", "all"),
              R"({"rows":[{"id":2}],"columns":["id"],"rowsAffected":0,"lastInsertRowid":null})");
}

TEST_F(WebviewSql, ReportsNoWriteAsDoneThatFailed) {
    // Like a full disk, a deferred reference fails a write only when it is committed.
    ASSERT_TRUE(database_.run_batch(
        "ALTER TABLE cache_metadata ADD queued REFERENCES sync_queue (id) DEFERRABLE INITIALLY DEFERRED"));
    // SQLite hands out the first RETURNING row before the statement commits. An answer given at
    // that point would report a write that the commit then refuses, as with 99, which no row of
    // sync_queue has as its id.
    const auto insert = "INSERT INTO cache_metadata VALUES ('a', '', ?1), ('b', '', ?1) RETURNING value";
    for (const auto method : {"get", "all"})
        EXPECT_EQ(call(insert, method, "[99]"), failed) << method;
    EXPECT_EQ(call(insert, "get", "[1]"),
              R"({"rows":[{"value":""}],"columns":["value"],"rowsAffected":0,"lastInsertRowid":null})");
    // "get" answered with one row, yet both were inserted, so the statement has to be run to its
    // end.
    EXPECT_EQ(database_.row<std::int64_t>("SELECT count(queued) FROM cache_metadata").value(), 2);
}

TEST_F(WebviewSql, DoesABatchWholeOrNotAtAll) {
    auto run = [&](std::string_view statements) {
        const auto results =
            run_webview_sql_batch(database_, json::read<std::vector<SqlBatchStatement>>(statements).value());
        return results ? json::to_text(*results) : results.error().user_message();
    };
    // The raw string needs the delimiter x, because the SQL itself holds a bracket followed by a
    // quote, which would end a plain one.
    auto insert = [](const std::string& key) {
        return R"x({"sql":"INSERT INTO cache_metadata VALUES (?1, 1)","params":[")x" + key +
               R"("],"method":"run"})";
    };
    // The first insert is fine by itself. A guard stops the second in one batch and the text check
    // in the other, and the count below shows that 'a' was kept in neither case.
    EXPECT_EQ(run("[" + insert("a") + "," + insert("kt_a") + "]"), failed);
    EXPECT_EQ(run("[" + insert("a") + R"(,{"sql":"DROP TABLE x","method":"run"}])"), refused);
    EXPECT_EQ(database_.row<std::int64_t>("SELECT count(*) FROM cache_metadata WHERE key = 'a'").value(), 0);
    // The second statement sees what the first wrote. The new row follows rowid 12 and gets 13,
    // and the number 1 comes back as text.
    EXPECT_EQ(run("[" + insert("a") +
                  R"(,{"sql":"SELECT value FROM cache_metadata WHERE key = 'a'","method":"get"}])"),
              R"([{"rows":[],"columns":[],"rowsAffected":1,"lastInsertRowid":13},)"
              R"({"rows":[{"value":"1"}],"columns":["value"],"rowsAffected":0,"lastInsertRowid":null}])");
    EXPECT_EQ(run("[]"), "[]");
    ASSERT_TRUE(database_.run_batch("BEGIN"));
    EXPECT_EQ(run("[]"), "[]");
    // A batch needs a transaction of its own, so it is refused inside an open one. An empty batch
    // has nothing to run and passes.
    EXPECT_EQ(run(R"([{"sql":"SELECT 1 ","method":"get"}])"), refused);
}

} // namespace
} // namespace velith::cache
