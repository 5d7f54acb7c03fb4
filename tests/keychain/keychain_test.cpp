/*
 * Checks the single keyring item that holds all secrets as one JSON document: its name, its device
 * seed, and how it is read, changed and written. A keyring in memory stands in for the platform's;
 * the tests set its document or its refusal and compare its counts of loads and changes. What
 * can't be read must come back as an error and stay stored untouched, because a new document in
 * its place would lose the secrets in it.
 */
#include "keychain/keychain.h"
#include "support/keyring.h"
#include "utils/base64.h"

#include <gtest/gtest.h>
#include <set>
#include <thread>

namespace velith::keychain {
namespace {

// Decodes to 32 bytes, the length that a device seed must have.
const std::string seed_text = "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=";

// Shows what change_vault does to a document by itself, through reading and writing it.
Result<void, std::string> change_nothing(Vault&) {
    return {};
}

TEST(Keychain, HasItsOwnDocumentForEachBuild) {
    // The known prefix is replaced and what follows it is kept, so a test build gets an item of
    // its own. An identifier that merely resembles the prefix is used whole.
    const std::pair<const char*, const char*> rows[] = {
        {"com.morbask.velith", "com.velith.vault vault"},
        {"com.morbask.velith.test", "com.velith.vault.test vault"},
        {"com.morbask.velit", "com.morbask.velit.vault vault"},
        {"org.other", "org.other.vault vault"},
    };
    support::MemoryKeyring keyring;
    for (const auto& [identifier, name] : rows) {
        keyring.restart();
        init_vault_service(identifier);
        // The first name holds until a restart; a later call must not move the vault.
        init_vault_service("com.later");
        ASSERT_TRUE(load_or_generate_device_seed());
        EXPECT_TRUE(keyring.items.contains(name)) << name;
    }
    // One item for each row also means that none was made under the later name.
    EXPECT_EQ(keyring.items.size(), std::size(rows));
}

TEST(Keychain, DrawsOneSeedHoweverManyAsk) {
    support::MemoryKeyring keyring;
    std::mutex mutex;
    std::set<std::string> seeds;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            const auto seed = load_or_generate_device_seed();
            std::lock_guard lock(mutex);
            // An error goes into the same set, so it can't pass unseen beside the seed.
            seeds.insert(seed ? base64::encode(*seed) : seed.error());
        });
    // Destroying the threads joins them, so the set can be read below without the lock.
    threads.clear();
    ASSERT_EQ(seeds.size(), 1u);
    EXPECT_EQ(keyring.document(), R"({"device_seed":")" + *seeds.begin() + R"(","version":3})");
    EXPECT_EQ(keyring.changes, 1);

    const int loads = keyring.loads;
    // After a restart the document is loaded once, and the second call is served from memory.
    keyring.restart();
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(base64::encode(*load_or_generate_device_seed()), *seeds.begin());
    EXPECT_EQ(keyring.loads, loads + 1);
}

// A second seed would make everything unreadable that was stored under the first.
TEST(Keychain, DrawsNoSeedWhileTheKeyringRefuses) {
    support::MemoryKeyring keyring;
    keyring.document() = R"({"device_seed":")" + seed_text + R"(","version":3})";
    // The seed is there but can't be reached, which must not be taken for a missing one.
    keyring.refusal = "Failed to unlock collection: it stays locked";
    EXPECT_EQ(load_or_generate_device_seed().error(), *keyring.refusal);
    EXPECT_EQ(change_vault(change_nothing).error(), *keyring.refusal);
    EXPECT_EQ(keyring.changes, 0);

    // The refusal must not be remembered: the next call has to find the stored seed.
    keyring.refusal.reset();
    EXPECT_EQ(base64::encode(*load_or_generate_device_seed()), seed_text);
}

TEST(Keychain, NeverOverwritesWhatItCannotRead) {
    // The last row holds a secret that looks like part of an error message. The fault may name its
    // type but not repeat its text.
    const struct {
        std::string document, fault;
    } rows[] = {
        {"\xff{}", "Invalid UTF-8 in vault: invalid UTF-8 at byte 0"},
        {"", "Invalid JSON in vault: unexpected end of the JSON text"},
        {R"({"device_seed":"AA==","version":3)", "Invalid JSON in vault: unexpected end of the JSON text"},
        {R"({"device_seed":"AA=="})", "Invalid JSON in vault: missing field `version`"},
        {R"({"version":-1})", "Invalid JSON in vault: invalid value: integer `-1`, expected u32"},
        {R"({"local":{"u1":"a, expected secret"},"version":3})",
         "Invalid JSON in vault: invalid type: string, expected struct UserVault"},
    };

    support::MemoryKeyring keyring;
    for (const auto& [document, fault] : rows) {
        keyring.restart();
        keyring.document() = document;
        EXPECT_EQ(read_vault().error(), fault);
        EXPECT_EQ(load_or_generate_device_seed().error(), fault);
        EXPECT_EQ(change_vault(change_nothing).error(), fault);
    }

    // These documents are valid, but their seeds are not. An empty seed counts as broken too, not
    // as missing, so no new one is drawn.
    const std::pair<std::string, std::string> seeds[] = {
        {"AAA=", "Invalid device seed length: expected 32, got 2"},
        {"A", "Invalid device_seed base64: Base64 decoding failed: Invalid input length: 1"},
        {"", "Invalid device seed length: expected 32, got 0"},
    };
    for (const auto& [seed, fault] : seeds) {
        keyring.restart();
        keyring.document() = R"({"device_seed":")" + seed + R"(","version":3})";
        EXPECT_EQ(load_or_generate_device_seed().error(), fault);
    }
    EXPECT_EQ(keyring.changes, 0);
}

TEST(Keychain, KeepsTheSeedOfAnEarlierFormat) {
    support::MemoryKeyring keyring;
    const auto earlier = R"({"device_seed":")" + seed_text +
                         R"(","servers":{"https://a":{"u1":{"token":"t"}}},"local":{"u2":{"sek":"s"}},)"
                         R"("version":2,"device_state_revision":7})";
    keyring.document() = earlier;
    // Reading alone leaves the earlier format in the keyring.
    ASSERT_TRUE(read_vault());
    EXPECT_EQ(keyring.document(), earlier);
    // Even an empty change writes the current version. Seed and revision survive it, while the
    // slots of the earlier format are dropped.
    ASSERT_TRUE(change_vault(change_nothing));
    EXPECT_EQ(keyring.document(),
              R"({"device_seed":")" + seed_text + R"(","version":3,"device_state_revision":7})");
}

TEST(Keychain, WritesWhatItReadButForEmptySlots) {
    support::MemoryKeyring keyring;
    const std::string kept = R"({"servers":{"https://a":{"u1":{"token":"t\"","permit_key":"p"},)"
                             R"("u2":{"sek":"s"}},"https://b":{"u1":{"cache":"c"}}},"version":4})";
    // The part of kept after its opening is joined to a document that also has an unknown member,
    // a slot with only a permit key and an empty slot. Those three go, and the higher version 4
    // stays.
    keyring.document() =
        R"({"other":[1],"local":{"u3":{"permit_key":"p"}},"servers":{"https://c":{"u1":{}},)" +
        kept.substr(std::string_view(R"({"servers":{)").size());
    ASSERT_TRUE(change_vault(change_nothing));
    EXPECT_EQ(keyring.document(), kept);
}

TEST(Keychain, StoresAChangeWholeOrNotAtAll) {
    support::MemoryKeyring keyring;
    const auto set_revision = [](std::int64_t revision) {
        return change_vault([=](Vault& vault) -> Result<void, std::string> {
            vault.device_state_revision = revision;
            return {};
        });
    };
    ASSERT_TRUE(set_revision(1));
    keyring.refusal = "Failed to create item: full";
    EXPECT_EQ(set_revision(2).error(), "Failed to create item: full");
    // The keyring still refuses here, so the 1 comes from memory: the failed change must not have
    // reached it.
    EXPECT_EQ(read_vault()->device_state_revision, 1);
    keyring.refusal.reset();

    const auto clear = [](Vault& vault) -> Result<void, std::string> {
        vault = {};
        return {};
    };
    // An empty vault isn't written as an empty document; its item is removed.
    ASSERT_TRUE(change_vault(clear));
    EXPECT_TRUE(keyring.items.empty());
    // The item is already gone, and the keyring's error for that is passed on.
    EXPECT_EQ(change_vault(clear).error(), "Secret not found");
}

} // namespace
} // namespace velith::keychain
