/*
 * Drives cache_init_device through a fixture whose DeviceCache takes its seed from a counting
 * lambda that can be told to fail, and keeps its data in a temporary folder. Waits are recorded
 * instead of slept through, so a test can check them without losing time. Several tests empty the
 * slot or alter the files between two calls of init(), which makes the second call meet the disk
 * as a later start would.
 */
#include "cache/files/device_cache.h"
#include "support/keyring.h"
#include "support/temporary_folder.h"
#include "utils/descriptor.h"
#include "utils/files.h"

#include <atomic>
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <thread>

namespace velith::cache {
namespace {

class FirstOpening : public testing::Test {
  protected:
    Result<CacheStatus, std::string> init() {
        return cache_init_device(device_,
                                 [&](std::chrono::milliseconds time) { waits_.push_back(time.count()); });
    }

    support::MemoryKeyring keyring_;
    support::TemporaryFolder folder_;
    std::atomic<int> seeds_read_ = 0;
    std::atomic<bool> is_locked_ = false;
    std::vector<std::int64_t> waits_;
    // Declared last because the initializer reads folder_ and the lambda uses the counters;
    // members are destroyed in reverse order, so those outlive the device.
    DeviceCache device_{[&]() -> Result<crypto::SecureBytes, std::string> {
                            ++seeds_read_;
                            if (is_locked_)
                                return Fail(std::string("Failed to unlock collection: refused"));
                            return crypto::SecureBytes(32);
                        },
                        folder_ / "data"};
};

TEST_F(FirstOpening, IsDoneOnceForAllThreads) {
    std::atomic<int> written = 0;
    {
        // The threads join when this vector is destroyed at the end of the block, so the checks
        // below see final totals.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&, i] {
                // A thread that fails here adds nothing, which shows up as a total below 8.
                if (init() != CacheStatus::ready)
                    return;
                const auto added =
                    with_cache(device_.slot, [&](Database& database) -> Result<std::int64_t, CacheError> {
                        return database.execute("INSERT INTO cache_metadata VALUES (?1, '')",
                                                std::to_string(i));
                    });
                written += static_cast<int>(added.value_or(0));
            });
    }
    EXPECT_EQ(written, 8);
    EXPECT_EQ(seeds_read_, 1);
    const auto rows =
        with_cache(device_.slot, [](Database& database) -> Result<std::vector<std::string>, CacheError> {
            // Single-digit keys sort the same as text and as numbers, so the result doesn't depend
            // on which thread was first.
            return database.rows<std::string>("SELECT key FROM cache_metadata WHERE value = '' ORDER BY key");
        });
    EXPECT_EQ(rows, (std::vector<std::string>{"0", "1", "2", "3", "4", "5", "6", "7"}));
}

TEST_F(FirstOpening, IsTheOnlyOneThatAsksTheKeyringOrOpensAFile) {
    // The folder has to exist before inotify can watch it.
    std::filesystem::create_directory(device_.folder);
    const Descriptor watch(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    ASSERT_GE(inotify_add_watch(watch.get(), device_.folder.c_str(), IN_OPEN), 0);
    const auto has_opened_files = [&] {
        bool any = false;
        // Reading empties the queue, so the next call reports only later opens. With IN_NONBLOCK
        // an empty queue makes read return -1, which ends the loop instead of blocking.
        for (char events[4096]; ::read(watch.get(), events, sizeof events) > 0;)
            any = true;
        return any;
    };
    ASSERT_EQ(init(), CacheStatus::ready);
    EXPECT_TRUE(has_opened_files());
    for (int i = 0; i < 1000; ++i)
        ASSERT_EQ(init(), CacheStatus::ready);
    EXPECT_FALSE(has_opened_files());
    EXPECT_EQ(seeds_read_, 1);
}

TEST_F(FirstOpening, GivesNobodyACacheWithoutItsSchemaAndGuards) {
    // The first damage keeps the table but loses its columns. The second puts a view in the
    // table's place whose trigger accepts an insert and stores nothing, so the statement alone
    // would seem to succeed.
    const std::pair<const char*, const char*> damages[] = {
        {"DROP TABLE sync_state; CREATE TABLE sync_state (other)", "no such column"},
        {"DROP TABLE cache_metadata; CREATE VIEW cache_metadata (key, value) AS SELECT 1, 2;"
         "CREATE TRIGGER swallow INSTEAD OF INSERT ON cache_metadata BEGIN SELECT 1; END",
         "Failed to install the back-end-only guards: "},
    };
    for (const auto& [damage, reason] : damages) {
        SCOPED_TRACE(damage);
        ASSERT_EQ(init(), CacheStatus::ready);
        ASSERT_TRUE(with_cache(device_.slot, [&](Database& database) -> Result<void, CacheError> {
            return database.run_batch(damage);
        }));
        *device_.slot.write() = std::nullopt;

        const auto status = init();
        ASSERT_FALSE(status);
        EXPECT_TRUE(status.error().starts_with("Failed to initialize schema: ")) << status.error();
        EXPECT_TRUE(status.error().contains(reason)) << status.error();
        EXPECT_FALSE(*device_.slot.read());
        // SQLite removes its log when the last connection closes.
        EXPECT_FALSE(std::filesystem::exists(device_.folder / "cache.db-wal"));
        // The next damage needs a healthy cache to start from.
        std::filesystem::remove(device_.file());
    }
}

TEST_F(FirstOpening, TellsForTheWholeRunThatTheCacheWasReplaced) {
    std::filesystem::create_directory(device_.file().parent_path());
    // 5000 bytes of 'x' lack the SQLite header, so the file can't be read as a database.
    ASSERT_TRUE(replace_file(device_.file(), std::string(5000, 'x')));
    EXPECT_EQ(init(), CacheStatus::recovered_from_reset);
    EXPECT_EQ(init(), CacheStatus::recovered_from_reset);
    *device_.slot.write() = std::nullopt;
    // The replacement on disk is sound, so a new opening has no reset to report.
    EXPECT_EQ(init(), CacheStatus::ready);
}

TEST_F(FirstOpening, GoesOnWithoutACacheThatCanNotBeOpenedNow) {
    // A directory at the file's own path blocks the opening.
    std::filesystem::create_directories(device_.file());
    EXPECT_EQ(init(), CacheStatus::degraded);
    EXPECT_EQ(waits_, (std::vector<std::int64_t>{1000, 2000}));
    EXPECT_FALSE(*device_.slot.read());
    // The obstacle is left alone: giving up after both waits must not turn into a reset.
    EXPECT_TRUE(std::filesystem::is_directory(device_.file()));
    std::filesystem::remove(device_.file());
    EXPECT_EQ(init(), CacheStatus::ready);
}

TEST_F(FirstOpening, PutsNoEmptyCacheInTheLostOnesPlaceUntilItIsToldTo) {
    const std::string log = device_.file().native() + "-wal";
    std::filesystem::create_directory(device_.folder);
    ASSERT_TRUE(replace_file(log, "the last changes"));
    keyring_.document() = R"({"version":3,"device_state_revision":1})";
    keyring_.restart();
    // The first pass has no database file, the second an empty one; both must be refused with the
    // log unchanged.
    for (const bool is_emptied : {false, true}) {
        if (is_emptied)
            ASSERT_TRUE(replace_file(device_.file(), ""));
        EXPECT_EQ(init(), Fail(std::string("velith's data is missing from this device.")));
        EXPECT_EQ(read_file(log), "the last changes");
    }
    begin_anew(device_);
    EXPECT_EQ(init(), CacheStatus::ready);
    // Starting anew moves the old log aside, so its content survives.
    EXPECT_EQ(read_file(log + ".lost"), "the last changes");
}

TEST_F(FirstOpening, TouchesNoFileWithoutTheKeyring) {
    is_locked_ = true;
    // The caller gets a general message, not the text the seed lambda returned.
    EXPECT_EQ(init().error(), "Failed to encrypt/decrypt cache database.");
    EXPECT_FALSE(std::filesystem::exists(device_.file()));
    is_locked_ = false;
    EXPECT_EQ(init(), CacheStatus::ready);
}

} // namespace
} // namespace velith::cache
