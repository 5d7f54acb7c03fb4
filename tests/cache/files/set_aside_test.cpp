/*
 * Checks how a cache database is set aside, pruned and wiped, using real files in a temporary
 * folder. The tests lay out small files under names that start with cache.db, then call the
 * functions under test and look at what is left on disk. next_set_aside_path picks the name for a
 * copy, set_aside_database_files_as moves the database there and prunes older copies, and
 * set_aside_files lists those that remain. Because each move also prunes, the order in which files
 * are made decides the outcome.
 */
#include "cache/files/pending_note.h"
#include "cache/files/set_aside.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

using Texts = std::vector<std::string>;
using std::filesystem::path;

class SetAside : public testing::Test {
  protected:
    // A failed ASSERT_TRUE leaves this helper but not the test that called it, so the test runs
    // on.
    void make(const std::string& name, std::size_t size = 1) {
        ASSERT_TRUE(replace_file(folder_ / name, std::string(size, 'x')));
    }

    // Keeps the order that set_aside_files gives, so comparing the result with a list checks the
    // order too.
    Texts copies() {
        Texts names;
        for (const path& copy : set_aside_files(file_))
            names.push_back(copy.filename());
        return names;
    }

    support::TemporaryFolder folder_;
    // Built from folder_, so it has to be declared after it.
    path file_ = folder_ / "cache.db";
};

TEST_F(SetAside, GivesEveryCopyANameOfItsOwn) {
    struct : Clock {
        std::int64_t utc_ms() const override { return 1700000000000; }
    } clock;

    // The clock stands still, so the second round finds the first name taken and has to get the
    // ending -1.
    for (const char* name : {"cache.db.set-aside-1700000000000", "cache.db.set-aside-1700000000000-1"}) {
        const path next = next_set_aside_path(file_, clock);
        EXPECT_EQ(next.filename(), name);
        make("cache.db");
        make("cache.db-wal");
        ASSERT_TRUE(set_aside_database_files_as(file_, next));
        EXPECT_TRUE(read_file(with_suffix(next, "-wal")));
    }
    EXPECT_FALSE(std::filesystem::exists(with_suffix(file_, "-wal")));
    // Neither name is a copy of cache.db: one belongs to cache.dbx, the other is a note without
    // its copy.
    make("cache.dbx.set-aside-1");
    make("cache.db.set-aside-2.pending");
    EXPECT_EQ(copies().size(), 2u);
}

TEST_F(SetAside, KeepsTheNewestTheLargestAndThoseThatOweRows) {
    make("cache.db.set-aside-1");
    make("cache.db.set-aside-1.pending");
    make("cache.db.set-aside-2");
    make("cache.db.set-aside-2-wal");
    make("cache.db.set-aside-3", 100);
    make("cache.db.set-aside-4");
    make("cache.db.set-aside-5");
    make("cache.db");
    ASSERT_TRUE(set_aside_database_files_as(file_, with_suffix(file_, ".set-aside-6")));
    // Copy 1 stays for its note, 3 for its 100 bytes, and 4 to 6 as the newest three. Copy 2 has
    // no such claim and goes together with its log.
    EXPECT_EQ(copies(), (Texts{"cache.db.set-aside-1", "cache.db.set-aside-3", "cache.db.set-aside-4",
                               "cache.db.set-aside-5", "cache.db.set-aside-6"}));
    EXPECT_FALSE(std::filesystem::exists(folder_ / "cache.db.set-aside-2-wal"));
}

TEST_F(SetAside, KeepsTheEarliestOfCopiesOfOneSize) {
    for (int start = 1; start <= 6; ++start) {
        make("cache.db");
        ASSERT_TRUE(
            set_aside_database_files_as(file_, with_suffix(file_, ".set-aside-" + std::to_string(start))));
    }
    // With equal sizes the earliest counts as the largest, so 1 stays beside the newest three.
    EXPECT_EQ(copies(), (Texts{"cache.db.set-aside-1", "cache.db.set-aside-4", "cache.db.set-aside-5",
                               "cache.db.set-aside-6"}));
}

TEST_F(SetAside, KeepsTheNewestWhenTheClockIsSetBack) {
    struct : Clock {
        std::int64_t now = 0;

        std::int64_t utc_ms() const override { return now; }
    } clock;

    make("cache.db.set-aside-99", 100);
    std::vector<path> made;
    // The fourth and fifth times lie before the first three and are equal to each other.
    for (const std::int64_t now : {1700000000000, 1700000000001, 1700000000002, 946684800000, 946684800000}) {
        clock.now = now;
        made.push_back(next_set_aside_path(file_, clock));
        make("cache.db");
        ASSERT_TRUE(set_aside_database_files_as(file_, made.back()));
    }
    // Copy 99 stays for its size. The last two copies made must be listed after made[2] although
    // their clock read less, or pruning would take them for the oldest.
    EXPECT_EQ(set_aside_files(file_),
              (std::vector<path>{folder_ / "cache.db.set-aside-99", made[2], made[3], made[4]}));
}

TEST_F(SetAside, IsWipedBeforeTheCache) {
    for (const char* name :
         {"cache.db", "cache.db-wal", "cache.db-shm", "cache.db.rebuild", "cache.db.rebuild-wal",
          "cache.db.set-aside-1", "cache.db.set-aside-1.pending", "cache.db.set-aside-2-wal",
          "cache.db.set-aside-3.pending.tmp", "cache.db.damaged"})
        make(name);
    // A directory under a copy's name makes the deletion fail, and the database must then still be
    // there.
    const path stuck = folder_ / "cache.db.set-aside-4";
    std::filesystem::create_directory(stuck);
    EXPECT_EQ(delete_database_files(file_).error(),
              CacheError::Database("Failed to delete a database set aside"));
    EXPECT_TRUE(std::filesystem::exists(file_));
    std::filesystem::remove(stuck);
    EXPECT_TRUE(delete_database_files(file_));
    EXPECT_TRUE(std::filesystem::is_empty(folder_.path()));
    // With nothing left to delete the call still succeeds.
    EXPECT_TRUE(delete_database_files(file_));
}

TEST_F(SetAside, OwesRowsByItsNote) {
    make("cache.db.set-aside-1");
    // A copy owes nothing when both lists are there and empty, even beside an unknown member. A
    // missing list or unreadable text counts as owing, so doubt keeps the rows.
    const std::pair<const char*, bool> notes[] = {
        {R"({"groups":["sync_queue"]})", true},
        {R"({"groups":[],"removedAccounts":[],"more":1})", false},
        {R"({"removedAccounts":[]})", true},
        {"no JSON", true},
    };
    EXPECT_FALSE(holds_rows_to_carry(file_));
    for (const auto& [note, owes] : notes) {
        ASSERT_TRUE(replace_file(folder_ / "cache.db.set-aside-1.pending", note));
        EXPECT_EQ(holds_rows_to_carry(file_), owes) << note;
    }
}

} // namespace
} // namespace velith::cache
