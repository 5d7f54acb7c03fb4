/*
 * Wipes the local cache under various conditions and checks both the answer and what stays on
 * disk. The answer has three forms: true for a full wipe, false when something had to be kept, and
 * an error when the wipe could not go through. Several tests place a file or directory beside the
 * cache under a set-aside name, since what lies there decides which answer comes.
 */
#include "accounts/wipe.h"
#include "cache/files/pending_note.h"
#include "cache/secure_state/device_state.h"
#include "cache/store/page_answer.h"
#include "support/cache_rows.h"
#include "support/keyring.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

#include <gtest/gtest.h>
#include <thread>

namespace velith::accounts {
namespace {

class Wipe : public testing::Test {
  protected:
    // The keyring and the folder come before the device and so outlive it, as members are
    // destroyed in reverse order.
    const support::MemoryKeyring keyring;
    const support::TemporaryFolder folder;
    const key_manager::AccountScope scope;
    key_manager::KeyManagerState keys{scope};
    cache::DeviceCache device{[] { return crypto::SecureBytes(32); }, folder.path()};
    // The tests put different things at this path: plain text, a database under one key or
    // another, or a directory.
    const std::filesystem::path copy = folder / "cache.db.set-aside-1";
};

TEST_F(Wipe, WaitsForWhoeverUsesTheCache) {
    {
        // The threads are joined when this vector is destroyed, so all users are done before the
        // last wipe below.
        std::vector<std::jthread> users;
        for (int i = 0; i < 4; ++i)
            users.emplace_back([&] {
                for (int j = 0; j < 25; ++j) {
                    const auto written = run_cache_command(
                        "test", device.slot,
                        [](cache::Database& database) -> Result<std::int64_t, CacheError> {
                            // The key comes from the number of rows, so it is new for each insert:
                            // with 3 rows present it is "3th".
                            return database.execute("INSERT INTO cache_metadata (key) "
                                                    "SELECT count(*) || 'th' FROM cache_metadata");
                        });
                    // A wipe between two writes leaves the slot without a cache. That is the only
                    // error allowed here, and the user then opens a new cache, as a running
                    // program would.
                    if (!written) {
                        EXPECT_EQ(written.error(), "Cache is in an invalid state.");
                        EXPECT_EQ(cache_init_device(device), cache::CacheStatus::ready);
                    }
                }
            });
        for (int i = 0; i < 5; ++i)
            EXPECT_EQ(cache_wipe_local_data(keys, device, std::nullopt), true);
    }
    // A user may have opened the cache again after the fifth wipe, so the folder is sure to be
    // empty only after one more.
    EXPECT_EQ(cache_wipe_local_data(keys, device, std::nullopt), true);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST_F(Wipe, LeavesADeviceThatStartsLikeANewOne) {
    ASSERT_TRUE(cache_init_device(device));
    const auto device_keys = get_device_keys(device.keys).value();
    ASSERT_TRUE(with_cache(device.slot, [&](cache::Database& database) {
        return cache::upsert_device_state(database, *device_keys, std::nullopt);
    }));
    EXPECT_EQ(cache_wipe_local_data(keys, device, "u1"), true);
    // A second cache object on the same folder stands for the next start of the program; it shares
    // no open database with the first.
    cache::DeviceCache next_start{[] { return crypto::SecureBytes(32); }, folder.path()};
    EXPECT_EQ(cache_init_device(next_start), cache::CacheStatus::ready);
}

TEST_F(Wipe, LeavesEveryFileWhileACopyOwesRows) {
    ASSERT_TRUE(cache_init_device(device));
    ASSERT_TRUE(replace_file(copy, "rows"));
    ASSERT_TRUE(cache::write_pending_note(copy, {.groups = {"local_vault"}}));
    EXPECT_EQ(cache_wipe_local_data(keys, device, std::nullopt), false);
    EXPECT_EQ(cache_wipe_local_data(keys, device, "u1"), false);
    EXPECT_EQ(read_file(copy), "rows");
    // Only the second wipe named an account, so the note gains "u1" once, while the groups it
    // already had stay.
    EXPECT_EQ(read_file(copy.native() + ".pending"),
              R"({"groups":["local_vault"],"removedAccounts":["u1"]})");
    // A refused wipe leaves the cache open for use.
    EXPECT_TRUE(*device.slot.read());
}

TEST_F(Wipe, SparesTheVaultsOfAnotherKeyring) {
    ASSERT_TRUE(cache_init_device(device));
    const auto own_key = get_device_keys(device.keys).value()->cache_key;
    // With a key other than the device's own, the copy stays and the answer is false; with its own
    // key, the copy is deleted and the answer is true.
    for (const bool is_own : {false, true}) {
        std::filesystem::remove(copy);
        // The table makes the database write its first pages. Without a write the file would hold
        // nothing that depends on the key.
        ASSERT_TRUE(cache::open_with_key(copy, is_own ? own_key : cache::CacheKey(32))
                        .value()
                        .run_batch("CREATE TABLE vaults (id)"));
        EXPECT_EQ(cache_wipe_local_data(keys, device, "u1"), is_own);
        EXPECT_EQ(std::filesystem::exists(copy), !is_own);
    }
}

TEST_F(Wipe, KeepsTheCacheWhenACopyCanNotBeDeleted) {
    ASSERT_TRUE(cache_init_device(device));
    std::filesystem::create_directory(copy);
    EXPECT_EQ(cache_wipe_local_data(keys, device, "u1"), Fail(std::string("Cache operation failed.")));
    // The cache file outlasts the failure, but the slot is already closed by then, unlike after a
    // wipe that answers false.
    EXPECT_TRUE(std::filesystem::exists(device.file()));
    EXPECT_FALSE(*device.slot.read());
}

TEST_F(Wipe, DeletesNothingWithoutALookIntoTheCache) {
    // A directory in place of the database file can't be opened as one, so the wipe can't tell
    // whether other accounts have data there.
    std::filesystem::create_directory(device.file());
    ASSERT_TRUE(replace_file(copy, "rows"));
    EXPECT_EQ(cache_wipe_local_data(keys, device, "u1"),
              Fail(std::string(
                  "The local cache could not be opened to check for other accounts; nothing was deleted")));
    EXPECT_EQ(read_file(copy), "rows");
}

} // namespace
} // namespace velith::accounts
