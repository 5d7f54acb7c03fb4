/*
 * Checks how the cache remembers the active user in a row that is sealed with a MAC and numbered.
 * upsert_device_state writes the row with a new revision and notes the same number in the keyring,
 * and load_device_state compares the two. An edited row fails its MAC, while an older or deleted
 * row is noticed through the number. In both cases the state is tampered and names no user until
 * the next writing.
 */
#include "cache/row_mac/row_kinds.h"
#include "cache/secure_state/device_state.h"
#include "support/cache_rows.h"
#include "support/keyring.h"
#include "support/test_cache.h"

#include <gtest/gtest.h>

namespace velith::cache {
namespace {

class ActiveUser : public testing::Test {
  protected:
    void set(const std::optional<std::string>& user_id) {
        const auto written = upsert_device_state(cache_.database, cache_.keys, user_id);
        ASSERT_TRUE(written) << written.error().display();
    }

    // Folds the state into one word for comparison and checks on the way that a tampered state
    // never gives away a user.
    std::string active() {
        const auto state = load_device_state(cache_.database, cache_.keys).value();
        EXPECT_FALSE(state.tampered && state.activeUserId);
        return state.tampered ? "tampered" : state.activeUserId.value_or("nobody");
    }

    std::int64_t revision() {
        // Zero stands for a table without a row.
        return cache_.database.row<std::int64_t>("SELECT revision FROM device_state").value().value_or(0);
    }

    void run(const std::string& statement) { support::run(cache_.database, statement); }

    support::MemoryKeyring keyring_;
    support::TestCache cache_;
};

TEST_F(ActiveUser, IsRememberedWithTheNumberOfTheWriting) {
    EXPECT_EQ(active(), "nobody");
    // Reading a fresh cache must not write to the keyring.
    EXPECT_EQ(keyring_.changes, 0);
    set(std::nullopt);
    // Setting nobody is a writing like any other and uses up a number.
    EXPECT_EQ(keyring_.document(), R"({"version":3,"device_state_revision":1})");
    EXPECT_EQ(active(), "nobody");
    set("u1");
    set("u2");
    EXPECT_EQ(active(), "u2");
    EXPECT_EQ(revision(), 3);
    EXPECT_EQ(keyring_.document(), R"({"version":3,"device_state_revision":3})");
    // Three writings and several readings needed the keyring once; after that its content is held
    // in memory. Each writing still changes it once.
    EXPECT_EQ(keyring_.loads, 1);
    EXPECT_EQ(keyring_.changes, 3);
}

TEST_F(ActiveUser, IsNobodyOnceTheCacheWasTurnedBackOrEdited) {
    set("u1");
    // This copy keeps a row with a genuine MAC. Putting it back later is the case that the MAC
    // can't detect, and just its lower revision gives it away.
    run("CREATE TEMP TABLE copy AS SELECT * FROM device_state");
    for (const char* change : {
             "DELETE FROM device_state",
             "REPLACE INTO device_state SELECT * FROM copy",
             "UPDATE device_state SET activeUserId = 'u3'",
             "UPDATE device_state SET activeUserId = NULL",
             "UPDATE device_state SET updatedAt = updatedAt + 1",
             "UPDATE device_state SET revision = revision + 1",
             "UPDATE device_state SET mac = ''",
         }) {
        set("u2");
        const auto written = revision();
        run(change);
        EXPECT_EQ(active(), "tampered") << change;
        // The second reading shows that finding the damage doesn't repair it or make it accepted.
        EXPECT_EQ(active(), "tampered") << change;
        set("u1");
        EXPECT_EQ(active(), "u1") << change;
        // After DELETE the table has no number to count on from, so the higher number has to come
        // from the keyring.
        EXPECT_GT(revision(), written);
    }
}

TEST_F(ActiveUser, IsStillKnownWhileTheKeyringDoesNotAnswer) {
    set("u1");
    keyring_.refusal = "locked";
    set("u2");
    // The row is written although the keyring refuses, and its MAC is enough to accept it
    // meanwhile.
    EXPECT_EQ(active(), "u2");
    keyring_.restart();
    EXPECT_EQ(active(), "u2");
    run("UPDATE device_state SET activeUserId = 'u1'");
    EXPECT_EQ(active(), "tampered");
    run("DELETE FROM device_state");
    // Without the keyring, a deleted row can't be told from one that never existed. Once the
    // keyring answers again, its number shows that a row is missing.
    EXPECT_EQ(active(), "nobody");
    keyring_.refusal.reset();
    EXPECT_EQ(active(), "tampered");
}

// The number in the file is read before anybody has verified it.
TEST_F(ActiveUser, CanBeSetWhateverNumberTheFileHas) {
    set("u1");
    // The keyring stands at 1 after the first writing, so the next numbers are 2 and 3 whatever
    // the file says. Counting on from the largest 64-bit value would overflow.
    for (const auto& [found, next] :
         {std::pair("9223372036854775807", 2), std::pair("-9223372036854775808", 3)}) {
        run(fmt::format("UPDATE device_state SET revision = {}", found));
        set("u2");
        EXPECT_EQ(active(), "u2");
        EXPECT_EQ(revision(), next);
    }
    // One number is left above this one, so a second writing would overflow if it simply counted
    // on from the file.
    run("UPDATE device_state SET revision = 9223372036854775806");
    for (const char* user : {"u1", "u2"}) {
        set(user);
        EXPECT_EQ(active(), user);
    }
    // SQLite keeps text that isn't a number even in an integer column. Loading reports this as an
    // error and not as tampering.
    run("UPDATE device_state SET revision = 'x'");
    EXPECT_EQ(load_device_state(cache_.database, cache_.keys).error().detail(),
              "Failed to load device_state: column revision holds text");
}

} // namespace
} // namespace velith::cache
