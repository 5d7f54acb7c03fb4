/*
 * Checks the stores, which keep JSON objects in memory and in one file each, and announce what
 * changes. A store has to be opened before use; from then on a change is written to disk before
 * the call returns. The tests compare three views of the same store: the content in memory, the
 * file and the list of announced changes.
 */
#include "shell/stores.h"
#include "support/full_disk.h"
#include "support/temporary_folder.h"
#include "utils/files.h"

using namespace velith;
using shell::Stores;

namespace {

class StoresTest : public testing::Test {
  protected:
    const std::string name = "settings.local.json";
    support::TemporaryFolder folder;
    // Declared before the stores, whose callback writes to it.
    std::vector<std::string> changes;
    Stores stores{folder / "data", [&](const auto& change) { changes.push_back(json::to_text(change)); }};

    std::string in_memory() { return json::write(stores.content(name).value()); }

    std::string on_disk() { return read_file(folder / "data" / name).value_or("no file"); }
};

TEST_F(StoresTest, WriteEachChangeAtOnceAndAnnounceIt) {
    EXPECT_EQ(stores.set(name, "a", 1).error(), "the store settings.local.json is not open");
    ASSERT_TRUE(stores.open(name));
    // Opening a store that has no file yet doesn't create one.
    EXPECT_EQ(on_disk(), "no file");

    ASSERT_TRUE(stores.set(name, "b", json::Object{{"deep", "ü"}}));
    ASSERT_TRUE(stores.set(name, "a", nullptr));
    EXPECT_EQ(on_disk(), R"({"b":{"deep":"ü"},"a":null})");
    // A key that holds null is found, unlike the missing key in the next line, which gives an
    // empty result.
    EXPECT_TRUE(stores.get(name, "a").value().value().is_null());
    EXPECT_FALSE(stores.get(name, "c").value());
    EXPECT_EQ(stores.erase(name, "a"), true);
    // Erasing a missing key succeeds with false, and it is neither announced nor an error.
    EXPECT_EQ(stores.erase(name, "a"), false);
    ASSERT_TRUE(stores.clear(name));
    EXPECT_EQ(on_disk(), "{}");
    const std::vector<std::string> expected{
        R"({"store":"settings.local.json","key":"b","value":{"deep":"ü"},"exists":true})",
        R"({"store":"settings.local.json","key":"a","value":null,"exists":true})",
        R"({"store":"settings.local.json","key":"a","value":null,"exists":false})",
        R"({"store":"settings.local.json","key":"b","value":null,"exists":false})",
    };
    EXPECT_EQ(changes, expected);
}

TEST_F(StoresTest, ReloadWhatOthersWrote) {
    ASSERT_TRUE(stores.open(name));
    ASSERT_TRUE(stores.set(name, "same", 1));
    ASSERT_TRUE(stores.set(name, "gone", 1));
    // Changes the file behind the store's back: "same" keeps its value, "gone" is lost and "new"
    // appears, so reloading announces two changes.
    ASSERT_TRUE(replace_file(folder / "data" / name, R"({"same":1,"new":2})"));
    changes.clear();
    ASSERT_TRUE(stores.reload(name));
    EXPECT_EQ(in_memory(), R"({"same":1,"new":2})");
    EXPECT_EQ(changes.size(), 2);
}

TEST_F(StoresTest, LeaveDamagedFilesAlone) {
    // No store has written yet, so the folder has to be made by hand.
    std::filesystem::create_directory(folder / "data");
    for (const std::string damaged : {"{\"a\":", "[1]", "", "{\"a\":\"\xff\"}"}) {
        ASSERT_TRUE(replace_file(folder / "data" / name, damaged));
        EXPECT_FALSE(stores.open(name)) << damaged;
        EXPECT_FALSE(stores.is_open(name));
        // A file that failed to open leaves its reason behind, and later calls get that instead of
        // "not open". Nothing may be written, or the user's damaged file would be lost.
        EXPECT_EQ(stores.set(name, "a", 1).error(), stores.open(name).error());
        EXPECT_TRUE(stores.content(name).error().starts_with((folder / "data" / name).native()));
        EXPECT_EQ(on_disk(), damaged);
    }
}

TEST_F(StoresTest, KeepTheOldContentWhenTheDiskIsFull) {
    ASSERT_TRUE(stores.open(name));
    ASSERT_TRUE(stores.set(name, "a", 1));
    changes.clear();
    // The value of 1,000,000 bytes can't fit below the limit of 100,000, so writing fails midway.
    // The old value has to survive in the file and in memory, and nobody may hear of the change.
    const auto saved =
        support::on_full_disk(100'000, [&] { return stores.set(name, "a", std::string(1'000'000, 'x')); });
    EXPECT_EQ(saved.error(), "File too large");
    EXPECT_EQ(on_disk(), R"({"a":1})");
    EXPECT_EQ(in_memory(), R"({"a":1})");
    EXPECT_TRUE(changes.empty());
}

} // namespace
