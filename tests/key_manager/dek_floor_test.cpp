/*
 * Checks a number that the device cache holds for each user and that a lower record doesn't bring
 * down. The test records and reads it through a cache in a temporary folder, then plants texts in
 * the table to see which count as a number.
 */
#include "cache/store/store.h"
#include "key_manager/dek_floor.h"
#include "support/cache_rows.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

namespace velith::key_manager {
namespace {

TEST(DekFloor, OnlyRises) {
    // Declared before the cache, so that the folder is removed only after the cache is gone.
    const support::TemporaryFolder folder;
    cache::DeviceCache device([] { return crypto::SecureBytes(32); }, folder.path());
    EXPECT_EQ(dek_floor::read(device, "u1"), std::nullopt);
    // The record of 1 after 2 must leave 2 in place.
    for (const auto& [recorded, floor] : {std::pair{2, 2}, {1, 2}, {3, 3}}) {
        dek_floor::record(device, "u1", recorded);
        EXPECT_EQ(dek_floor::read(device, "u1"), floor);
    }
    EXPECT_EQ(dek_floor::read(device, "u2"), std::nullopt);

    EXPECT_TRUE(dek_floor::check(std::nullopt, -1));
    EXPECT_TRUE(dek_floor::check(3, 3));
    // Cut to 32 signed bits, 4,000,000,000 would be -294,967,296 and 3 would wrongly pass.
    EXPECT_FALSE(dek_floor::check(4'000'000'000, 3));

    for (const auto& [text, floor] :
         std::initializer_list<std::pair<std::string, std::optional<std::int64_t>>>{
             {"+7", 7},
             {"-3", -3},
             {"", {}},
             {"+", {}},
             {"+-3", {}},
             {" 7", {}},
             {"7a", {}},
             {"9223372036854775808", {}}}) {
        ASSERT_TRUE(cache::with_store(
            device, [&](cache::Database& database, const auto&) -> Result<void, CacheError> {
                // Without a WHERE clause this hits every row, so the test needn't know the key
                // that the floor is stored under.
                support::run(database, "UPDATE cache_metadata SET value = '" + text + "'");
                return {};
            }));
        EXPECT_EQ(dek_floor::read(device, "u1"), floor) << text;
    }
    // The last text planted was too large to read, which counts as no floor, so even 1 is taken
    // now.
    dek_floor::record(device, "u1", 1);
    EXPECT_EQ(dek_floor::read(device, "u1"), 1);
}

} // namespace
} // namespace velith::key_manager
