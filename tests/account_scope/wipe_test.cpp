/*
 * Runs cache wipes against four threads that keep writing to the same cache, and checks that each
 * wipe succeeds and that the last one leaves an empty folder. Writers and wiper meet at the
 * device's slot; a writer that finds the cache closed opens it again and goes on with its next
 * round.
 */
#include "account_scope/wipe.h"
#include "cache/store/page_answer.h"
#include "support/cache_rows.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>
#include <thread>

namespace velith::account_scope {
namespace {

TEST(Wipe, WaitsForWhoeverUsesTheCache) {
    const support::TemporaryFolder folder;
    const AccountScope scope;
    KeyManagerState keys(scope);
    cache::DeviceCache device([] { return crypto::SecureBytes(32); }, folder.path());

    {
        std::vector<std::jthread> users;
        for (int i = 0; i < 4; ++i)
            users.emplace_back([&] {
                for (int j = 0; j < 25; ++j) {
                    const auto written = run_for_page(
                        "test", device.slot,
                        [](cache::Database& database) -> Result<std::int64_t, CacheError> {
                            // The key is made from the number of rows, so it changes as rows are
                            // added: with 3 rows it is 3th.
                            return database.execute("INSERT INTO cache_metadata (key) "
                                                    "SELECT count(*) || 'th' FROM cache_metadata");
                        });
                    if (!written) {
                        EXPECT_EQ(written.error(), "Cache is in an invalid state.");
                        EXPECT_EQ(cache_init_device(device), cache::CacheStatus::ready);
                    }
                }
            });
        for (int i = 0; i < 5; ++i)
            EXPECT_EQ(cache_wipe_local_data(keys, device, std::nullopt), true);
    }
    // The block's end has joined the writers, so none can open the cache again between this wipe
    // and the look at the folder.
    EXPECT_EQ(cache_wipe_local_data(keys, device, std::nullopt), true);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

} // namespace
} // namespace velith::account_scope
