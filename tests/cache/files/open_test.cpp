/*
 * Checks that opening a cache keeps the rows that no server can give back, whether the file is
 * outdated, written with another key, damaged, missing, or left by a process that was killed. The
 * tests prepare files, call open_device_scoped() and compare its report, the rows and the names of
 * the files that remain. One opening tells the next what is left to do only through files beside
 * the cache: set-aside copies, their pending notes and a mark for damage. That is why many tests
 * open the same file twice. Later tests break single pages or single reads to measure how much is
 * lost.
 */
#include "cache/files/open.h"
#include "cache/files/pending_note.h"
#include "cache/files/set_aside.h"
#include "cache/schema/schema.h"
#include "killed.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <fstream>
#include <gtest/gtest.h>
#include <limits>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

namespace velith::cache {
namespace {

using Texts = std::vector<std::string>;
using std::filesystem::path;

// What no server can give back, and one row that it can.
constexpr const char* old_rows =
    "INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, source, encryptedCek, cekNonce, "
    "encryptedPayload, "
    "payloadNonce, payloadAad, createdAt, updatedAt) "
    "VALUES ('h1', 'u1', 'device', '', '', '', '', '', 1, 1), ('h2', 'u1', 'cloud', '', '', '', '', '', 1, "
    "1);"
    "INSERT INTO sync_queue (cacheOwnerUserId, operation, entityType, entityId, createdAt) "
    "VALUES ('u1', 'create', 'host', 'h1', 1);"
    "INSERT INTO account_registry (userId, authOrigin, serverMode, updatedAt, mac) "
    "VALUES ('u1', '', '', 1, 'm');";

class Opening : public testing::Test {
  protected:
    // A cache as another version left it. The process that wrote it was killed: part of it is in the log.
    static void make_cache(const path& file, int version, const std::string& statements = old_rows) {
        // With 0 steps nothing is counted. The child ends itself by _exit, which runs no
        // destructors, so SQLite never closes the database and its log stays beside the file. A
        // status of 1 fails the check inside is_killed_after().
        test::is_killed_after(0, [&] {
            auto database = open_with_key(file, CacheKey(32)).value();
            // The version is written last, so that nothing before it can replace it.
            const bool done = initialize_schema(database) && database.run_batch(statements) &&
                              database.run_batch("PRAGMA user_version = " + std::to_string(version));
            ::_exit(done ? 0 : 1);
        });
    }

    static OpenCache open(const path& file, const CacheKey& key = CacheKey(32)) {
        auto cache = open_device_scoped(file, key);
        // Throws because ASSERT can't be used in a function that returns a value. The exception
        // fails the test with the error's text.
        if (!cache)
            throw std::runtime_error(cache.error().display());
        return std::move(*cache);
    }

    static Texts query(const OpenCache& cache, const std::string& statement) {
        return cache.connection
            .with_connection([&](Database& database) -> Result<Texts, CacheError> {
                return database.rows<std::string>(statement);
            })
            .value();
    }

    static Texts device_rows(const OpenCache& cache) {
        // For old_rows this gives h1 twice, once as a host of this device and once as a queued
        // change. h2 is from the cloud and isn't asked for.
        return query(cache, "SELECT id FROM cache_encrypted_host WHERE source = 'device' "
                            "UNION ALL SELECT entityId FROM sync_queue");
    }

    static Texts names_in(const path& folder) {
        Texts names;
        for (const auto& entry : std::filesystem::directory_iterator(folder))
            names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }

    support::TemporaryFolder folder_;
    path file_ = folder_ / "cache.db";
};

TEST_F(Opening, RebuildsAnOutdatedCacheWithItsDeviceRows) {
    make_cache(file_, 2);
    {
        const auto cache = open(file_);
        // The version is behind the current one, so a new file is built and the rows are carried
        // over. h2 is missing below because it comes from the cloud.
        EXPECT_EQ(cache.report, (CacheOpenReport{.rebuilt = true}));
        EXPECT_EQ(
            query(cache, "SELECT id FROM cache_encrypted_host UNION ALL SELECT entityId FROM sync_queue"),
            (Texts{"h1", "h1"}));
    }
    // The cache was closed by the scope above, so no log is left, and with all rows carried no
    // copy is needed either.
    EXPECT_EQ(names_in(folder_.path()), Texts{"cache.db"});
    EXPECT_EQ(open(file_).report, CacheOpenReport());
}

TEST_F(Opening, KeepsAFileOfAnotherKeyAndStartsAnew) {
    const std::string foreign(5000, 'x');
    ASSERT_TRUE(replace_file(file_, foreign));
    EXPECT_EQ(open(file_).report, (CacheOpenReport{.replaced = true}));
    const auto copies = set_aside_files(file_);
    // The file can't be read with this key, but it may belong to a key that comes back, so it is
    // kept byte for byte.
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_EQ(read_file(copies[0]), foreign);
    EXPECT_EQ(names_in(folder_.path()), (Texts{"cache.db", copies[0].filename()}));
    EXPECT_EQ(open(file_).report, CacheOpenReport());
}

TEST_F(Opening, TakesAVaultBackOnceItsKeyIsBack) {
    make_cache(file_, 3);
    CacheKey other(32);
    other[0] = 1;
    // Two keys take turns at the same path. Each opening has to set the other's vault aside and
    // take its own back.
    for (int turn = 0; turn < 3; ++turn) {
        {
            const auto cache = open(file_, other);
            // A cache that was begun anew may have no tables yet, and the query below needs them.
            ASSERT_TRUE(cache.connection.with_connection(initialize_schema));
            // One row is added in each turn, so turn 0 finds none and turn 2 finds two. A vault
            // that was started over would show fewer.
            EXPECT_EQ(device_rows(cache), Texts(turn, "theirs"));
            // RETURNING makes the insert give back a row, since query() reads rows of text.
            query(cache,
                  "INSERT INTO sync_queue (cacheOwnerUserId, operation, entityType, entityId, createdAt) "
                  "VALUES ('u1', 'create', 'host', 'theirs', 1) RETURNING entityId");
        }
        const auto cache = open(file_);
        EXPECT_EQ(cache.report, (CacheOpenReport{.replaced = true}));
        EXPECT_EQ(device_rows(cache), (Texts{"h1", "h1"}));
        // The vaults change places, so the copies don't pile up from turn to turn.
        EXPECT_EQ(set_aside_files(file_).size(), 1u);
    }
}

TEST_F(Opening, TriesAgainUntilEveryRowIsCarried) {
    // Replaces device_state with a table of two columns, whose row can't be carried into the
    // current one. The other groups can.
    make_cache(file_, 2,
               std::string(old_rows) + "DROP TABLE device_state; CREATE TABLE device_state (singletonId, "
                                       "updatedAt); INSERT INTO device_state VALUES (1, 1);");
    const CacheOpenReport report{.rebuilt = true, .left_out = {"device_state"}};
    EXPECT_EQ(open(file_).report, report);
    const path copy = set_aside_files(file_).at(0);
    EXPECT_EQ(read_file(with_suffix(copy, ".pending")),
              R"({"groups":["device_state"],"removedAccounts":[]})");
    EXPECT_TRUE(holds_rows_to_carry(file_));
    {
        // The second opening finds a current cache, so nothing is rebuilt, but it tries the noted
        // group again and fails again.
        const auto cache = open(file_);
        EXPECT_EQ(cache.report, CacheOpenReport{.left_out = {"device_state"}});
        // Gives the new cache a device_state row of its own. That settles the group, so the next
        // opening has nothing left to carry and deletes the copy with its note.
        query(cache, "INSERT INTO device_state VALUES (1, 'u1', 1, 1, '') RETURNING mac");
    }
    EXPECT_EQ(open(file_).report, CacheOpenReport());
    EXPECT_EQ(names_in(folder_.path()), Texts{"cache.db"});
}

TEST_F(Opening, LeavesCopiesThatItCannotReadAlone) {
    make_cache(file_, 3, "");
    // The copies hold noise, and their notes name a group this program doesn't know, no group at
    // all, a known one, and a mix of both.
    const Texts notes = {R"({"groups":["rows of tomorrow"]})", "{}", R"({"groups":["sync_queue"]})",
                         R"({"groups":["sync_queue","rows of tomorrow"]})"};
    Texts names;
    for (const std::string& note : notes) {
        const path copy = with_suffix(file_, ".set-aside-" + std::to_string(names.size()));
        ASSERT_TRUE(replace_file(copy, std::string(5000, 'x')));
        ASSERT_TRUE(replace_file(with_suffix(copy, ".pending"), note));
        names.push_back(copy);
    }
    ASSERT_TRUE(replace_file(with_suffix(file_, ".set-aside-9.pending"), notes[0]));
    // Each group is reported once, so the fourth note adds nothing. A note without groups stands
    // for everything and is reported as "*".
    EXPECT_EQ(open(file_).report.left_out, (Texts{"rows of tomorrow", "*", "sync_queue"}));
    // The cache, four copies and four notes make nine. The note that had no copy is gone.
    EXPECT_EQ(names_in(folder_.path()).size(), 9u);
    for (std::size_t i = 0; i < notes.size(); ++i)
        EXPECT_EQ(read_file(names[i] + ".pending"), notes[i]);
}

TEST_F(Opening, TakesTheNewestCopyBackWhenThereIsNoCache) {
    make_cache(with_suffix(file_, ".set-aside-1"), 3, "");
    make_cache(with_suffix(file_, ".set-aside-2"), 3);
    // The note must go along with the copy when that becomes the cache, or the cache would be
    // listed as something still to be carried.
    ASSERT_TRUE(write_pending_note(with_suffix(file_, ".set-aside-2"), {.groups = {"metadata"}}));
    // h2 is here as well, unlike after a rebuild: the copy is put in place as a whole instead of
    // having its rows carried.
    EXPECT_EQ(query(open(file_), "SELECT id FROM cache_encrypted_host"), (Texts{"h1", "h2"}));
    // The older copy isn't touched and still has the log files that its killed writer left.
    EXPECT_EQ(names_in(folder_.path()), (Texts{"cache.db", "cache.db.set-aside-1", "cache.db.set-aside-1-shm",
                                               "cache.db.set-aside-1-wal"}));
}

TEST_F(Opening, TakesACopyOnlyForWhatItHolds) {
    const auto write_nothing = [](const path& file) { ASSERT_TRUE(replace_file(file, "")); };
    const auto write_noise = [](const path& file) {
        ASSERT_TRUE(replace_file(file, std::string(5000, 'x')));
    };
    const auto make_empty_cache = [](const path& file) { make_cache(file, 3, ""); };
    using Make = std::function<void(const path&)>;
    const Make without_file = [](const path&) {};
    // Three states of the cache times two of the newest copy give six cases. In each of them the
    // older copy is the one with rows, so being the newest must not be enough to be chosen.
    for (const auto& [name, make_live] : {std::pair("unreadable", Make(write_noise)),
                                          {"absent", without_file},
                                          {"cut to nothing", write_nothing}})
        for (const auto& [newest, make_newest] :
             {std::pair("without a byte", Make(write_nothing)), {"without a row", make_empty_cache}}) {
            SCOPED_TRACE(fmt::format("the cache is {}, the newest copy {}", name, newest));
            make_cache(with_suffix(file_, ".set-aside-1"), 3);
            make_newest(with_suffix(file_, ".set-aside-2"));
            make_live(file_);
            EXPECT_EQ(device_rows(open(file_)), (Texts{"h1", "h1"}));
            // The next case makes its files under the same names and has to begin without these.
            ASSERT_TRUE(delete_database_files(file_));
        }
}

TEST_F(Opening, NeverBringsBackAnAccountThatWasRemoved) {
    // With a cache the rows are carried into it from the copy. Without one the copy itself becomes
    // the cache, and the removed account has to be taken out of it.
    for (const bool has_cache : {true, false}) {
        SCOPED_TRACE(has_cache);
        if (has_cache)
            make_cache(file_, 3, "");
        const path copy = with_suffix(file_, ".set-aside-1");
        make_cache(copy, 3,
                   std::string(old_rows) +
                       "INSERT INTO local_user_state (userId, updatedAt) VALUES ('u2', 1);");
        ASSERT_TRUE(write_pending_note(copy, {.groups = {"*"}}));
        // The removal is noted under the cache's path but has to reach the copy, which still holds
        // rows of u1. The row of u2 shows that the rest is brought back.
        ASSERT_TRUE(note_removed_account(file_, "u1"));
        {
            const auto cache = open(file_);
            EXPECT_EQ(cache.report, CacheOpenReport());
            EXPECT_EQ(device_rows(cache), Texts());
            EXPECT_EQ(query(cache, "SELECT userId FROM local_user_state"), Texts{"u2"});
        }
        EXPECT_EQ(names_in(folder_.path()), Texts{"cache.db"});
        ASSERT_TRUE(delete_database_files(file_));
    }
}

TEST_F(Opening, LosesNothingWhereverItIsKilled) {
    const support::TemporaryFolder prepared;
    // These are states an opening can start from: an old file, a new and empty cache whose copy
    // still holds all rows, and a copy without any cache.
    for (const char* name : {"outdated", "half carried", "set aside"})
        std::filesystem::create_directory(prepared / name);
    make_cache(prepared / "outdated/cache.db", 2);
    make_cache(prepared / "half carried/cache.db", 3, "");
    make_cache(prepared / "half carried/cache.db.set-aside-1", 2);
    ASSERT_TRUE(write_pending_note(prepared / "half carried/cache.db.set-aside-1", {.groups = {"*"}}));
    make_cache(prepared / "set aside/cache.db.set-aside-1", 3);

    for (const auto& before : std::filesystem::directory_iterator(prepared.path())) {
        bool killed = true;
        int steps = 0;
        // Each round starts from a fresh copy and lets the child make one more file operation
        // before it dies. The loop ends when the child finishes its work before reaching the
        // limit.
        while (killed) {
            SCOPED_TRACE(before.path().filename().native() + ", step " + std::to_string(++steps));
            const support::TemporaryFolder folder;
            std::filesystem::copy(before.path(), folder.path());
            killed = test::is_killed_after(steps, [&] { open(folder / "cache.db"); });
            {
                // Whatever the child left behind, one further opening has to complete the work,
                // with the rows there once and no other file remaining.
                const auto cache = open(folder / "cache.db");
                EXPECT_EQ(cache.report.left_out, Texts());
                EXPECT_EQ(device_rows(cache), (Texts{"h1", "h1"}));
            }
            EXPECT_EQ(names_in(folder.path()), Texts{"cache.db"});
            if (HasFailure())
                return;
        }
        // If the file calls were no longer counted, the first child would run to its end and the
        // loop would stop at step 1, having tested nothing.
        EXPECT_GT(steps, 5);
    }
}

TEST_F(Opening, KeepsAFileOfAnotherKeyWholeWhereverItIsKilled) {
    const support::TemporaryFolder before;
    make_cache(before / "cache.db", 3);
    CacheKey other(32);
    other[0] = 1;
    bool killed = true;
    for (int steps = 1; killed; ++steps) {
        SCOPED_TRACE(steps);
        const support::TemporaryFolder folder;
        std::filesystem::copy(before.path(), folder.path());
        killed = test::is_killed_after(steps, [&] { open(folder / "cache.db", other); });
        // Completes what the killed child began. A second copy would mean that the new cache was
        // itself set aside.
        open(folder / "cache.db", other);
        const auto copies = set_aside_files(folder / "cache.db");
        ASSERT_EQ(copies.size(), 1u);
        // Opens the copy under its own path with the first key, which shows that the vault in it
        // is whole, its log included.
        EXPECT_EQ(device_rows(open(copies[0])), (Texts{"h1", "h1"}));
    }
}

TEST_F(Opening, KeepsWhatCanBeReadOfADamagedCache) {
    constexpr int hosts = 1000;
    constexpr int damaged = 90; // pages, with three hosts at most in each
    // Each payload has 1000 characters, so three hosts fill a page of 4096 bytes. The last
    // statement sets the counter of the queue's ids to 9, though only one row was added, to see
    // that the counter itself is carried over.
    make_cache(file_, SCHEMA_VERSION,
               fmt::format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < {}) "
                           "INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, source, encryptedCek, "
                           "cekNonce, encryptedPayload, payloadNonce, payloadAad, createdAt, updatedAt) "
                           "SELECT 'h' || i, 'u1', 'device', '', '', hex(zeroblob(500)), '', '', 1, 1 FROM n;"
                           "INSERT INTO sync_queue (cacheOwnerUserId, operation, entityType, entityId, "
                           "createdAt) VALUES ('u1', 'create', 'host', 'h1', 1);"
                           "UPDATE sqlite_sequence SET seq = 9;",
                           hosts));
    open(file_); // brings the log into the file
    const auto pages = std::filesystem::file_size(file_) / 4096;
    {
        std::fstream file(file_, std::ios::in | std::ios::out | std::ios::binary);
        // Begins a third of the way into the file and spoils a few bytes in each of 90
        // neighbouring pages.
        for (auto page = pages / 3; page < pages / 3 + damaged; ++page)
            file.seekp(static_cast<std::streamoff>(page * 4096 + 100)).write("damaged", 7);
    }
    const auto all = "SELECT id FROM cache_encrypted_host ORDER BY rowid";
    {
        const auto cache = open(file_);
        // Opening doesn't read all pages, so the damage goes unnoticed at first. It shows when a
        // query meets it, and the next opening replaces the file.
        EXPECT_EQ(cache.report, CacheOpenReport{});
        const auto read =
            cache.connection.with_connection([&](Database& database) -> Result<Texts, CacheError> {
                // Asks for the payload because ids alone could come from an index, without
                // touching the damaged pages.
                return database.rows<std::string>("SELECT encryptedPayload FROM cache_encrypted_host");
            });
        ASSERT_FALSE(read);
        EXPECT_EQ(read.error().kind(), CacheError::Kind::Damaged);
    }
    {
        const auto cache = open(file_);
        EXPECT_EQ(cache.report, (CacheOpenReport{.replaced = true}));
        // 90 pages with three hosts each are 270 lost at most, so at least 730 of the 1000 have to
        // remain.
        EXPECT_GE(query(cache, all).size(), hosts - 3u * damaged);
        EXPECT_EQ(query(cache, "SELECT entityId FROM sync_queue"), Texts{"h1"});
        EXPECT_EQ(query(cache, "SELECT CAST(seq AS text) FROM sqlite_sequence"), Texts{"9"});
    }
    EXPECT_EQ(open(file_).report, CacheOpenReport{});
    EXPECT_EQ(set_aside_files(file_).size(), 1u);
}

// About 50 of these rows lie on a page. Most of their neighbours were deleted, so the page's ids go far
// apart.
constexpr int favorites = 2000;
constexpr const char* many_rows =
    "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000) "
    "INSERT INTO cache_user_folder_favorites (rowid, cacheOwnerUserId, folderId, createdAt) "
    "SELECT i * 90, 'u1', printf('%060d', i), 1 FROM n;";

class Damaged : public Opening {
  protected:
    // Makes the file that the tests copy. The checkpoint brings the killed writer's log into it,
    // so a copy of this one file is complete.
    void make(int version, const std::string& statements) {
        make_cache(whole_, version, statements);
        (void)open_existing_with_key(whole_, CacheKey(32))
            .value()
            .run_batch("PRAGMA wal_checkpoint(TRUNCATE)");
    }

    // Puts a copy in the cache's place of which this page can't be read, as an earlier run has noted.
    void damage(std::uintmax_t page, const path& file) {
        std::filesystem::copy_file(whole_, file);
        // SQLite numbers its pages from 1, hence the page before. The offset of 100 leaves the
        // start of the page as it was.
        std::fstream(file, std::ios::in | std::ios::out | std::ios::binary)
            .seekp(static_cast<std::streamoff>((page - 1) * 4096 + 100))
            .write("damaged", 7);
        // The mark makes the next opening treat the file as damaged, without a query that has to
        // fail first.
        ASSERT_TRUE(replace_file(damage_mark(file), ""));
    }

    std::uintmax_t first_page_of(const std::string& table) {
        return open_existing_with_key(whole_, CacheKey(32))
            .value()
            .row<std::int64_t>("SELECT rootpage FROM sqlite_master WHERE name = ?1", table)
            .value()
            .value();
    }

    // Behind the first page, which always is one of them. Each table and index of a small file has one page,
    // and all others are the list's.
    std::vector<std::int64_t> pages_of_list() {
        return open_existing_with_key(whole_, CacheKey(32))
            .value()
            .rows<std::int64_t>("WITH RECURSIVE page(n) AS (SELECT 2 UNION ALL SELECT n + 1 FROM page, "
                                "pragma_page_count WHERE n < page_count) "
                                "SELECT n FROM page WHERE n NOT IN (SELECT rootpage FROM sqlite_master)")
            .value();
    }

    path whole_ = folder_ / "whole";
};

TEST_F(Damaged, LosesOnlyTheRowsOfTheUnreadablePage) {
    make(SCHEMA_VERSION, many_rows);
    const auto pages = std::filesystem::file_size(whole_) / 4096;
    int worst = 0;
    // Takes every eleventh page behind this table's first one. Some belong to indexes or other
    // tables, and then no favorite is lost.
    for (auto page = first_page_of("sync_state") + 1; page <= pages; page += 11) {
        SCOPED_TRACE(page);
        const support::TemporaryFolder folder;
        const path file = folder / "cache.db";
        damage(page, file);
        {
            const auto cache = open(file);
            const auto kept = query(cache, "SELECT folderId FROM cache_user_folder_favorites").size();
            const int lost = favorites - static_cast<int>(kept);
            // The report speaks of a replacement only when rows are missing. A copy is kept in
            // either case, as checked below.
            EXPECT_EQ(cache.report, (CacheOpenReport{.replaced = lost > 0}));
            worst = std::max(worst, lost);
        }
        EXPECT_EQ(open(file).report, CacheOpenReport());
        EXPECT_EQ(set_aside_files(file).size(), 1u);
    }
    // About 50 rows lie on a page. More than 40 shows that the loop did hit a page of the table,
    // and fewer than 60 that its neighbours were saved.
    EXPECT_GT(worst, 40);
    EXPECT_LT(worst, 60);
}

// A long row, as that of an RSA key, goes on in pages of its own.
TEST_F(Damaged, LosesOnlyTheLongRowWhoseEndWasChanged) {
    // hex() doubles the length, so odd rows have 9000 characters, even ones 5000 and the last one
    // 18. All but the last are longer than a page of 4096 bytes and continue in further pages.
    make(SCHEMA_VERSION,
         "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20) "
         "INSERT INTO cache_encrypted_keys (id, cacheOwnerUserId, source, encryptedCek, cekNonce, "
         "encryptedPayload, payloadNonce, payloadAad, createdAt, updatedAt) "
         "SELECT i, 'u1', 'device', '', '', hex(zeroblob(iif(i < 20, 2500 + 2000 * (i % 2), 9))), '', '', 1, "
         "1 FROM n;");
    const auto payloads = [](Database& database) -> Result<Texts, CacheError> {
        return TRY(database.rows<std::string>("SELECT encryptedPayload FROM cache_encrypted_keys"));
    };
    int single_losses = 0;
    // Walks back from the end of the file in steps of three, ten pages in all.
    for (auto page = std::filesystem::file_size(whole_) / 4096, left = 10ul; left > 0; page -= 3, --left) {
        SCOPED_TRACE(page);
        const support::TemporaryFolder folder;
        const path file = folder / "cache.db";
        damage(page, file);
        std::filesystem::remove(damage_mark(file)); // the first run has to notice it
        const auto read = open(file).connection.with_connection(payloads);
        ASSERT_FALSE(read);
        EXPECT_EQ(read.error().kind(), CacheError::Kind::Damaged);
        const auto cache = open(file);
        EXPECT_EQ(cache.report, (CacheOpenReport{.replaced = true}));
        const auto kept = cache.connection.with_connection(payloads).value();
        EXPECT_GE(kept.size(), 17u); // three rows begin on a page
        // The payloads are hex digits, so a zero byte would mean that a row was carried with a gap
        // where its unreadable part was.
        EXPECT_TRUE(std::ranges::all_of(kept, [](auto& text) { return !text.contains('\0'); }));
        // 19 of 20 rows remain when the page held the continuation of a single row. That must be
        // so in at least five of the ten cases.
        single_losses += kept.size() == 19;
    }
    EXPECT_GT(single_losses, 4);
}

TEST_F(Damaged, KeepsWhatIsLeftOfAFileThatHasLostItsEnd) {
    make(SCHEMA_VERSION, many_rows);
    // No mark is set here: the missing end has to be noticed by the opening itself, for one page
    // as for twenty.
    for (const int lost : {4096, 20 * 4096}) {
        SCOPED_TRACE(lost);
        const support::TemporaryFolder folder;
        const path file = folder / "cache.db";
        std::filesystem::copy_file(whole_, file);
        std::filesystem::resize_file(file, std::filesystem::file_size(file) - lost);
        const auto cache = open(file);
        const auto kept = query(cache, "SELECT folderId FROM cache_user_folder_favorites").size();
        EXPECT_GT(kept, favorites / 2);
        // What was cut off may hold no favorites at all, so the report has to agree with the count
        // instead of being fixed.
        EXPECT_EQ(cache.report, (CacheOpenReport{.replaced = kept < favorites}));
        EXPECT_EQ(set_aside_files(file).size(), 1u);
    }
}

TEST_F(Damaged, GivesWayToAnOlderCopyOnceItsVaultIsCutOff) {
    // The prefix of the ids tells afterwards which file the rows came from.
    const auto vault_of = [](const std::string& entry) {
        return "INSERT INTO local_vault VALUES ('u1', '', '', '', '', '', 1, 1, 1, 1, '', '', 1, '', '', '', "
               "1, "
               "1, 'm'); WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20) "
               "INSERT INTO cache_encrypted_keys (id, cacheOwnerUserId, source, encryptedCek, cekNonce, "
               "encryptedPayload, payloadNonce, payloadAad, createdAt, updatedAt) SELECT '" +
               entry + "' || i, 'u1', 'device', '', '', hex(zeroblob(3000)), '', '', 1, 1 FROM n;";
    };
    make(SCHEMA_VERSION, vault_of("new"));
    const auto pages = std::filesystem::file_size(whole_) / 4096;
    const auto vault = first_page_of("local_vault");
    // Pairs the number of pages that are left with the first entry expected when there is an older
    // copy. With ten pages cut off the new vault is still used. With three pages behind the
    // vault's own, or fewer, the older copy is preferred.
    for (const auto& [left, kept] :
         {std::pair(pages - 10, "new1"), {vault + 3, "old1"}, {vault - 1, "old1"}, {1, "old1"}})
        for (const bool has_copy : {true, false}) {
            SCOPED_TRACE(fmt::format("{} of {} pages, copy: {}", left, pages, has_copy));
            const support::TemporaryFolder folder;
            const path file = folder / "cache.db";
            std::filesystem::copy_file(whole_, file);
            std::filesystem::resize_file(file, left * 4096);
            if (has_copy)
                make_cache(with_suffix(file, ".set-aside-1"), SCHEMA_VERSION, vault_of("old"));
            const auto cache = open(file);
            EXPECT_TRUE(cache.report.replaced);
            // The join gives nothing unless there is a vault as well as entries. Its single row
            // keeps the entries from being repeated.
            const auto entries = query(cache, "SELECT id FROM cache_encrypted_keys, local_vault ORDER BY id");
            if (has_copy || left > vault + 3)
                EXPECT_EQ(entries.at(0), kept);
            else
                EXPECT_EQ(entries, Texts());
        }
}

// A drive that can't read one page of the cache, or only after so many failures.
class FailingDrive {
  public:
    // SQLite takes a plain function, so the state is static and only one such drive may exist at a
    // time. The file has to exist by now, as its inode is read here. A rename keeps the inode, so
    // the failure follows the file when it is set aside.
    FailingDrive(std::uintmax_t page, const path& file, int failures = std::numeric_limits<int>::max()) {
        left = failures;
        offset = static_cast<off_t>((page - 1) * 4096);
        struct stat found{};
        ::stat(file.c_str(), &found);
        inode = found.st_ino;
        set(reinterpret_cast<sqlite3_syscall_ptr>(read_unless_failing));
    }

    // A null pointer makes SQLite go back to its default call.
    ~FailingDrive() { set(nullptr); }

  private:
    static void set(sqlite3_syscall_ptr call) {
        auto* system = sqlite3_vfs_find(nullptr);
        system->xSetSystemCall(system, "pread", call);
    }

    static ssize_t read_unless_failing(int file, void* bytes, std::size_t count, off_t from) {
        struct stat found{};
        // The inode keeps other files, such as the new cache, readable. Only a read that starts at
        // this page uses up one of the failures.
        if (from == offset && ::fstat(file, &found) == 0 && found.st_ino == inode && left > 0) {
            --left;
            errno = EIO;
            return -1;
        }
        return ::pread(file, bytes, count, from);
    }

    static inline int left = 0;
    static inline off_t offset = 0;
    static inline ino_t inode = 0;
};

TEST_F(Damaged, IsReplacedOnlyWhenTheDriveStillFails) {
    make(SCHEMA_VERSION, old_rows);
    const auto page = first_page_of("cache_encrypted_host");
    std::filesystem::copy_file(whole_, file_);
    const auto fail_to_read = [&] {
        // Declared before the cache, so it outlives it, and the drive works again once the lambda
        // has returned.
        const FailingDrive drive(page, file_);
        const auto cache = open(file_);
        const auto rows =
            cache.connection.with_connection([](Database& database) -> Result<Texts, CacheError> {
                return TRY(database.rows<std::string>("SELECT encryptedPayload FROM cache_encrypted_host"));
            });
        ASSERT_FALSE(rows);
        EXPECT_EQ(rows.error().kind(), CacheError::Kind::Damaged);
    };
    fail_to_read();
    // The page can be read this time, so the earlier failure costs nothing and no copy is made.
    EXPECT_EQ(open(file_).report, CacheOpenReport());
    EXPECT_EQ(set_aside_files(file_), std::vector<path>());

    fail_to_read();
    // Now the drive still fails at the next opening. The hosts are lost with their page, and h1 is
    // left in the queue alone.
    const FailingDrive drive(page, file_);
    const auto cache = open(file_);
    EXPECT_EQ(cache.report, (CacheOpenReport{.replaced = true}));
    EXPECT_EQ(device_rows(cache), Texts{"h1"}); // in the queue
}

TEST_F(Damaged, FindsItsTablesWhenTheirListCannotBeRead) {
    // In the second file a table lies elsewhere, as if another version had made it.
    for (const std::string moved : {"", "DROP TABLE device_state; CREATE TABLE other (id); "
                                        "CREATE TABLE device_state (singletonId integer PRIMARY KEY);"}) {
        make(SCHEMA_VERSION, old_rows + moved);
        int pages = 0;
        int losses = 0;
        for (const auto page : pages_of_list()) {
            SCOPED_TRACE(page);
            const support::TemporaryFolder folder;
            const path file = folder / "cache.db";
            // Half of the pages have other bytes, and the drive can't read the others.
            std::optional<FailingDrive> drive;
            // The first, third and further odd pages get other bytes and a mark. For the even ones
            // the file is whole, but reading fails.
            if (++pages % 2) {
                damage(page, file);
            } else {
                std::filesystem::copy_file(whole_, file);
                // The drive is made after the copy because its constructor looks the file up.
                drive.emplace(page, file);
            }
            const auto cache = open(file);
            losses += cache.report.replaced;
            // Either the rows are found or the loss is reported. A cache without them and without
            // a report is what must not happen.
            EXPECT_TRUE(cache.report.replaced || device_rows(cache) == (Texts{"h1", "h1"}));
            EXPECT_EQ(set_aside_files(file).size(), 1u);
        }
        EXPECT_GT(pages, 4);
        // With the tables in their usual places no page of the list costs anything. With one moved
        // some pages do, though not all of them.
        EXPECT_EQ(losses > 0, !moved.empty());
        EXPECT_LT(losses, pages);
        // The next round makes its cache under the same name and needs it to be free.
        std::filesystem::remove(whole_);
    }
}

TEST_F(Damaged, KeepsItsTablesWhenTheDriveReadsTheirListAtALaterAttempt) {
    make(SCHEMA_VERSION, old_rows);
    const auto page = pages_of_list().at(0);
    // The drive recovers after one to seven failures, so that the read succeeds at a different
    // point of the opening each time.
    for (int failures = 1; failures < 8; ++failures) {
        SCOPED_TRACE(failures);
        const support::TemporaryFolder folder;
        const path file = folder / "cache.db";
        std::filesystem::copy_file(whole_, file);
        const FailingDrive drive(page, file, failures);
        // Called directly because open() would throw, and one failed attempt is allowed here.
        auto cache = open_device_scoped(file, CacheKey(32));
        if (!cache) // the program tries again then
            cache = open_device_scoped(file, CacheKey(32));
        ASSERT_TRUE(cache);
        EXPECT_EQ(device_rows(*cache), (Texts{"h1", "h1"}));
    }
}

TEST_F(Damaged, KeepsChangesThatTheQueueHasLost) {
    // The cases differ in updatedAt, syncedAt and team. "edited" was changed at 9 after its sync
    // at 5, "sent" was synced after its change at 4, the two new ones were never synced, and
    // "here" belongs to this device.
    make(SCHEMA_VERSION,
         "INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, teamId, source, encryptedCek, cekNonce, "
         "encryptedPayload, payloadNonce, payloadAad, createdAt, updatedAt, syncedAt) VALUES "
         "('edited', 'u1', NULL, 'cloud', '', '', '', '', '', 1, 9, 5), "
         "('sent', 'u1', NULL, 'cloud', '', '', '', '', '', 1, 4, 5), "
         "('new', 'u1', NULL, 'cloud', '', '', '', '', '', 1, 9, NULL), "
         "('new in a team', 'u1', 't1', 'cloud', '', '', '', '', '', 1, 9, NULL), "
         "('here', 'u1', NULL, 'device', '', '', '', '', '', 1, 9, 5);");
    damage(first_page_of("sync_queue"), file_);
    const auto cache = open(file_);
    // Without the queue these are recognised by their times, and a syncedAt beyond the old 5 marks
    // them. "sent" keeps its 5, as nothing of it was waiting.
    EXPECT_EQ(query(cache, "SELECT id FROM cache_encrypted_host WHERE syncedAt > 5 ORDER BY id"),
              (Texts{"edited", "new in a team"}));
    // "new" was never synced and has no team, so it becomes an entry of this device. The new one
    // in a team stays with the cloud and is marked above.
    EXPECT_EQ(query(cache, "SELECT id FROM cache_encrypted_host WHERE source = 'device' ORDER BY id"),
              (Texts{"here", "new"}));
}

TEST_F(Damaged, IsLeftAloneWhenANewerProgramWroteIt) {
    make(SCHEMA_VERSION + 1,
         "CREATE TABLE rows_of_tomorrow (id); INSERT INTO rows_of_tomorrow VALUES ('kept');");
    damage(first_page_of("sync_queue"), file_);
    // The damage is marked, but a rebuild would drop tables this program doesn't know. The second
    // start shows that the first left the file as it was.
    for (int start = 0; start < 2; ++start) {
        const auto cache = open(file_);
        EXPECT_EQ(cache.report, CacheOpenReport());
        EXPECT_EQ(query(cache, "SELECT id FROM rows_of_tomorrow"), Texts{"kept"});
    }
    EXPECT_EQ(set_aside_files(file_), std::vector<path>());
}

TEST_F(Damaged, StaysInUseWhileNoNewFileCanBeMade) {
    make(SCHEMA_VERSION, old_rows);
    damage(first_page_of("sync_state"), file_);
    const path obstacle = with_suffix(file_, ".rebuild");
    // A folder in the place of the new file makes it impossible to write one. The damaged cache is
    // then used further, and no copy is set aside.
    std::filesystem::create_directory(obstacle);
    for (int start = 0; start < 2; ++start)
        EXPECT_EQ(device_rows(open(file_)), (Texts{"h1", "h1"}));
    EXPECT_EQ(set_aside_files(file_), std::vector<path>());
    std::filesystem::remove(obstacle);
    // The earlier starts must have left the mark in place, or the damage would be forgotten by
    // now.
    EXPECT_EQ(open(file_).report, (CacheOpenReport{.replaced = true}));
}

TEST_F(Damaged, IsNotTakenForACurrentOneWhenItIsAlsoOutdated) {
    make(2, old_rows);
    damage(first_page_of("sync_state"), file_);
    std::filesystem::create_directory(with_suffix(file_, ".rebuild"));
    // The old file can't be used as it is and a new one can't be made, so opening has to fail.
    // Using it as in the test above would pass an old schema off as the current one.
    EXPECT_FALSE(open_device_scoped(file_, CacheKey(32)));
}

TEST_F(Damaged, LosesNothingMoreWhereverItIsKilled) {
    make(SCHEMA_VERSION, old_rows);
    bool killed = true;
    for (int steps = 1; killed; ++steps) {
        SCOPED_TRACE(steps);
        const support::TemporaryFolder folder;
        const path file = folder / "cache.db";
        // This table has no rows in old_rows, so nothing may be missing afterwards, at whatever
        // step the child died.
        damage(first_page_of("sync_state"), file);
        killed = test::is_killed_after(steps, [&] { open(file); });
        EXPECT_EQ(device_rows(open(file)), (Texts{"h1", "h1"}));
        // Rebuilding after a kill must not set a second file aside, nor lose the copy of the
        // damaged one.
        EXPECT_EQ(set_aside_files(file).size(), 1u);
        EXPECT_EQ(open(file).report, CacheOpenReport());
    }
}

} // namespace
} // namespace velith::cache
