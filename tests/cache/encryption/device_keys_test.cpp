/*
 * Checks the keys that are derived from the device's seed, and the slot that reads the seed when
 * it is first needed. Derivation must give the same results for good and a different one for each
 * purpose. The slot keeps a successful read for all threads but forgets a failed one, so a later
 * call can succeed.
 */
#include "cache/encryption/device_keys.h"

#include <atomic>
#include <gtest/gtest.h>
#include <set>
#include <thread>

namespace velith::cache::encryption {
namespace {

// Whoever changes these results makes the data of every user unreadable.
TEST(DeviceKeys, StayTheSameForGood) {
    const crypto::SecureBytes seed(32);
    const auto keys = derive_device_keys(seed.as_array());
    EXPECT_EQ(to_hex(keys.cache_key), "12dc1c9152054e535952fbb7c88e1c8671f50b21caa9d8c1258a4debf7250571");
    EXPECT_EQ(to_hex(keys.known_hosts_root),
              "57dcd1bba9aba6aae2c4674818b002a0048066032f3510dabfb76375f3822f56");
    EXPECT_EQ(keys.device_id_text(), "1e41e476a53381fdcc10f001e16c940c");
}

TEST(DeviceKeys, AreAllDifferent) {
    crypto::SecureBytes seed(32);
    std::set<std::string> seen;
    // The second round changes one byte of the seed. Ten keys and the device id make 11 values a
    // round and 22 in all, so two equal ones anywhere would lower the count. A key added to the
    // list raises it by two.
    for (int round = 0; round < 2; ++round) {
        const auto keys = derive_device_keys(seed.as_array());
        for (const auto* key :
             {&keys.cache_key, &keys.device_state_mac_key, &keys.text_key, &keys.offline_session_mac_key,
              &keys.remembered_session_mac_key, &keys.account_mac_key, &keys.local_vault_key,
              &keys.known_hosts_root, &keys.agent_access_root, &keys.session_log_folder_root})
            seen.insert(to_hex(*key));
        seen.insert(keys.device_id_text());
        seed[31] = 1;
    }
    EXPECT_EQ(seen.size(), 22u);
}

TEST(DeviceKeys, ReadTheSeedOnceForAllThreads) {
    std::atomic<int> reads = 0;
    DeviceKeySlot slot([&]() -> Result<crypto::SecureBytes, std::string> {
        ++reads;
        // Keeps the first read going long enough for the other threads to ask while it is under
        // way.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return crypto::SecureBytes(32);
    });
    std::vector<std::jthread> threads;
    std::atomic<int> right = 0;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            const auto keys = get_device_keys(slot);
            right += keys && (*keys)->device_id_text() == "1e41e476a53381fdcc10f001e16c940c";
        });
    }
    // Joins the threads before the counters are read. They also use right, which is declared after
    // the vector and would be destroyed before it.
    threads.clear();
    EXPECT_EQ(right, 8);
    EXPECT_EQ(reads, 1);
}

TEST(DeviceKeys, AskTheKeyringAgainAfterARefusal) {
    bool locked = true;
    DeviceKeySlot slot([&]() -> Result<crypto::SecureBytes, std::string> {
        if (locked)
            return Fail(std::string("Failed to unlock collection: refused"));
        return crypto::SecureBytes(32);
    });
    const auto refused = get_device_keys(slot);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().display(),
              "Encryption error: Failed to load/generate device seed: Failed to unlock collection: refused");
    EXPECT_EQ(refused.error().user_message(), "Failed to encrypt/decrypt cache database.");
    // The lambda sees this change by reference, so the same slot now gets a seed. The refusal must
    // not have been stored.
    locked = false;
    EXPECT_TRUE(get_device_keys(slot));
}

} // namespace
} // namespace velith::cache::encryption
