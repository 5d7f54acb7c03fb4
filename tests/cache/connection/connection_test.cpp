/*
 * Checks how the encrypted cache database is opened and how work on it is kept whole.
 * open_with_key() tells a file it can't read from a place it can't reach and applies the
 * connection's settings. CacheConnection lends the database to a piece of work and gives it up for
 * good when that work throws. Transaction and take_together() decide whether a group of writes is
 * stored, the latter depending on whether a transaction is open already.
 */
#include "cache/connection/connection.h"
#include "cache/connection/transaction.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>
#include <stdexcept>

namespace velith::cache {
namespace {

class Connection : public testing::Test {
  protected:
    support::TemporaryFolder folder_;
    std::filesystem::path file_ = folder_ / "cache.db";
    CacheKey key_{32};
};

TEST_F(Connection, OpensAFileOnlyWithItsKey) {
    {
        // The inner scope closes the database before its bytes are read. Until then the new row
        // may be in the log only, and the search for "kept" in the main file would prove nothing.
        auto database = open_with_key(file_, key_);
        ASSERT_TRUE(database) << database.error().display();
        ASSERT_TRUE(database->run_batch("CREATE TABLE notes (text); INSERT INTO notes VALUES ('kept')"));
    }
    const std::string bytes = read_file(file_).value();
    EXPECT_FALSE(bytes.starts_with("SQLite format 3"));
    EXPECT_FALSE(bytes.contains("kept"));

    CacheKey other(32);
    other[0] = 1;
    // The key is tried while opening, so a wrong one is reported here and not by the first query.
    const auto refused = open_with_key(file_, other);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error(), CacheError::Corruption("Unreadable with this key: file is not a database"));

    EXPECT_EQ(open_with_key(file_, key_)->row<std::string>("SELECT text FROM notes").value(), "kept");
}

TEST_F(Connection, TellsForeignFilesFromFoldersThatAreMissing) {
    {
        // An unencrypted database is made on purpose. Having a key for it must not make it
        // readable, and it counts as corrupt just like the noise below, while a missing folder is
        // a fault of the connection.
        auto plain = Database::open(file_, Database::Opening::create_if_missing);
        ASSERT_TRUE(plain->run_batch("CREATE TABLE notes (text)"));
    }
    EXPECT_EQ(open_with_key(file_, key_).error().kind(), CacheError::Kind::Corruption);
    ASSERT_TRUE(replace_file(file_, std::string(5000, 'x')));
    EXPECT_EQ(open_with_key(file_, key_).error().kind(), CacheError::Kind::Corruption);
    EXPECT_EQ(open_with_key(folder_ / "missing" / "cache.db", key_).error().kind(),
              CacheError::Kind::Connection);
}

TEST_F(Connection, KeepsWhatIsCommittedAndOverwritesWhatIsDeleted) {
    auto database = open_with_key(file_, key_);
    const std::pair<const char*, SqlValue> settings[] = {
        {"temp_store", 2},           {"secure_delete", 1}, {"journal_mode", "wal"}, {"synchronous", 2},
        {"checkpoint_fullfsync", 1}, {"foreign_keys", 1},  {"busy_timeout", 5000},
    };
    for (const auto& [name, value] : settings)
        EXPECT_EQ(database->row<SqlValue>(std::string("PRAGMA ") + name).value(), value) << name;
}

TEST_F(Connection, IsNeverUsedAgainAfterAnException) {
    const CacheConnection connection(open_with_key(file_, key_).value());
    auto run = [&](auto work) { return connection.with_connection(work); };
    ASSERT_TRUE(run([](Database& database) -> Result<void, CacheError> {
        return database.run_batch("CREATE TABLE notes (text)");
    }));
    EXPECT_THROW((void)run([](Database& database) -> Result<void, CacheError> {
                     // The work leaves an authorizer and an open transaction behind when it
                     // throws, a state that the next user of the connection couldn't know about.
                     TRY(database.set_authorizer([](const SqlAccess&) { return SqlDecision::allow; }));
                     TRY(database.run_batch("BEGIN; INSERT INTO notes VALUES ('half')"));
                     throw std::runtime_error("a fault");
                 }),
                 std::runtime_error);

    const auto refused = run([](Database&) -> Result<void, CacheError> { return {}; });
    EXPECT_EQ(refused.error(), CacheError::Connection("Database mutex poisoned"));
    // The transaction is gone, and its lock on the file with it.
    auto other = open_with_key(file_, key_);
    // The first connection object still exists here, so it is not its destructor that freed the
    // lock. A lock still held would make this insert fail.
    EXPECT_TRUE(other->run_batch("INSERT INTO notes VALUES ('whole')"));
    EXPECT_EQ(other->rows<std::string>("SELECT text FROM notes").value(), std::vector<std::string>{"whole"});
}

TEST_F(Connection, StoresAWholeTransactionOrNothing) {
    auto database = open_with_key(file_, key_);
    ASSERT_TRUE(database->run_batch("CREATE TABLE notes (text)"));
    auto write = [&](const char* text, bool commits) -> Result<void, CacheError> {
        auto transaction = TRY(Transaction::begin(*database, "writing"));
        TRY(database->execute("INSERT INTO notes VALUES (?1)", text));
        // The second begin must fail without harming the first transaction, which can still be
        // committed afterwards.
        const auto inner = Transaction::begin(*database, "more writing");
        EXPECT_EQ(inner.error().detail(),
                  "Failed to begin more writing: cannot start a transaction within a transaction");
        // Without a commit the transaction is rolled back when it goes out of scope, even though
        // the function itself succeeds.
        return commits ? transaction.commit() : Result<void, CacheError>();
    };
    EXPECT_TRUE(write("dropped", false));
    EXPECT_TRUE(write("kept", true));
    EXPECT_FALSE(database->in_transaction());
    EXPECT_EQ(database->rows<std::string>("SELECT text FROM notes").value(),
              std::vector<std::string>{"kept"});
}

TEST_F(Connection, LeavesStepsInsideATransactionToItsOwner) {
    auto database = open_with_key(file_, key_);
    ASSERT_TRUE(database->run_batch("CREATE TABLE notes (text)"));
    auto write = [&](const char* text, const char* then) {
        return take_together(*database, [&]() -> Result<void, CacheError> {
            TRY(database->execute("INSERT INTO notes VALUES (?1)", text));
            return database->run_batch(then);
        });
    };
    EXPECT_TRUE(write("kept", "SELECT 1"));
    // The second statement is a syntax error, so the insert before it has succeeded already and
    // has to be undone.
    EXPECT_FALSE(write("dropped", "no statement"));
    ASSERT_TRUE(database->run_batch("BEGIN"));
    EXPECT_TRUE(write("dropped by its owner", "SELECT 1"));
    EXPECT_FALSE(write("dropped by its owner", "no statement"));
    // A failed step must not end a transaction that it didn't begin. The insert of that step goes
    // with the owner's rollback.
    EXPECT_TRUE(database->in_transaction());
    ASSERT_TRUE(database->run_batch("ROLLBACK"));
    EXPECT_EQ(database->rows<std::string>("SELECT text FROM notes").value(),
              std::vector<std::string>{"kept"});
}

} // namespace
} // namespace velith::cache
