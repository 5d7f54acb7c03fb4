/*
 * Runs ensure_cache and with_store on a cache in a temporary folder, with a key source that a test
 * can make fail. The callback inside device_ reads is_locked_ by reference whenever it is called,
 * so a test can lock and unlock the keys halfway through. What counts here is the error text that
 * comes back.
 */
#include "cache/store/store.h"
#include "error/refusal.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

class Store : public testing::Test {
  protected:
    Result<void, std::string> ensure() {
        return ensure_cache(device_, [](std::chrono::milliseconds) {});
    }

    support::TemporaryFolder folder_;
    // Declared before device_, so it exists before the callback that refers to it and is destroyed
    // after it.
    bool is_locked_ = false;
    DeviceCache device_{[&]() -> Result<crypto::SecureBytes, std::string> {
                            if (is_locked_)
                                return Fail(std::string("the keyring is locked"));
                            return crypto::SecureBytes(32);
                        },
                        folder_ / "data"};
};

TEST_F(Store, LetsNobodyInWithoutACache) {
    is_locked_ = true;
    EXPECT_EQ(ensure().error(), "Failed to encrypt/decrypt cache database.");
    is_locked_ = false;
    // A folder in the place of the database file makes opening fail although the keys are there
    // again.
    std::filesystem::create_directories(device_.file());
    // The second round shows that a failed attempt leaves nothing behind that changes the answer.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(ensure().error(), "Cache unavailable");
    // This removes a folder only while it is empty. The same device_ must then succeed, so an
    // earlier failure is not remembered.
    std::filesystem::remove(device_.file());
    EXPECT_TRUE(ensure());
}

TEST_F(Store, GivesTheKeysAndTellsFailuresToThePage) {
    const auto id =
        with_store(device_, [](Database&, const CachedDeviceKeys& keys) -> Result<std::string, CacheError> {
            return keys.device_id_text();
        });
    EXPECT_EQ(id, get_device_keys(device_.keys).value()->device_id_text());
    EXPECT_EQ(with_store(device_,
                         [](Database& database, const CachedDeviceKeys&) -> Result<void, CacheError> {
                             // This is not SQL. The detail of a CacheError is replaced by a
                             // general text, while the Refusal below keeps its own.
                             return database.run_batch("no statement");
                         })
                  .error(),
              "Cache operation failed.");
    EXPECT_EQ(with_store(device_,
                         [](Database&, const CachedDeviceKeys&) -> Result<void, Refusal> {
                             return Fail("Unknown account");
                         })
                  .error(),
              "Unknown account");
}

} // namespace
} // namespace velith::cache
