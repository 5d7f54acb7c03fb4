/*
 * Stores, loads, lists and changes local vault records in a test cache, and checks what happens
 * when a stored row is damaged. Rows are written with a code over their columns, so damage comes
 * in two forms here: plain SQL that leaves the old code behind, and rows rewritten with a valid
 * code but impossible fields. Loading reports either as corruption, while listing leaves the row
 * out. Changes go through modify, which reads the record, hands it to a callback and stores it
 * only if the callback succeeds.
 */
#include "cache/local_vault/local_vault.h"
#include "cache/row_mac/row_kinds.h"
#include "support/cache_rows.h"
#include "support/test_cache.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::cache::local_vault {
namespace {

using crypto::DeviceWrap;
using crypto::PasswordWrap;

// A complete record with a password. The fields get different fill bytes, so that a mix-up between
// them would show when they are compared. Both times take the one value given.
LocalVaultRecord sample(const std::string& user_id, std::int64_t created_at = 1) {
    PasswordWrap wrap;
    wrap.sealed = Bytes(48, 1);
    wrap.nonce.fill(2);
    wrap.salt.fill(3);
    wrap.cost = {262144, 3, 2};
    return {.userId = user_id,
            .displayName = "Läptop",
            .wrap = wrap,
            .dekVersion = 1,
            .recoveryBlob = Bytes(48, 4),
            .recoveryNonce = {5},
            .signing = {"public", "sealed", "nonce"},
            .createdAt = created_at,
            .updatedAt = created_at};
}

class LocalVaults : public testing::Test {
  protected:
    void store(const LocalVaultRecord& record) {
        const auto stored = insert(cache_.database, cache_.keys, record);
        ASSERT_TRUE(stored) << stored.error().display();
    }

    // The namespace has to be spelled out, since this method hides the free function of the same
    // name.
    auto load(const std::string& user_id) { return local_vault::load(cache_.database, cache_.keys, user_id); }

    // The ids in listed order with a space after each, so one comparison covers both who is shown
    // and in what order.
    std::string listed() {
        std::string users;
        for (const auto& vault : list_with_keys(cache_.database, cache_.keys).value())
            users += vault.userId + " ";
        return users;
    }

    support::TestCache cache_;
};

TEST_F(LocalVaults, AreReadAsTheyWereWritten) {
    store(sample("u1"));
    auto open = sample("u2");
    // Replaces the password wrap, and hasPassword turns false in the list below.
    open.wrap = DeviceWrap{Bytes(48, 6), {7}};
    open.displayName.reset();
    open.recoveryConfirmed = true;
    store(open);

    const auto vault = load("u1").value();
    ASSERT_TRUE(vault);
    EXPECT_EQ(vault->displayName, "Läptop");
    EXPECT_EQ(vault->wrap, sample("u1").wrap);
    EXPECT_EQ(vault->recoveryBlob, Bytes(48, 4));
    EXPECT_EQ(vault->recoveryNonce, (crypto::Nonce{5}));
    EXPECT_EQ(vault->signing.encrypted_private_key, "sealed");
    EXPECT_EQ(load("u2").value()->wrap, open.wrap);
    // User ids are matched by case. An unknown one is no error but an empty result.
    EXPECT_FALSE(load("U1").value());
    // The list tells whether a password exists but carries no wrap, salt or recovery blob.
    EXPECT_EQ(json::to_text(list_with_keys(cache_.database, cache_.keys).value()),
              R"([{"userId":"u1","displayName":"Läptop","hasPassword":true,"recoveryConfirmed":false,)"
              R"("createdAt":1,"updatedAt":1},)"
              R"({"userId":"u2","displayName":null,"hasPassword":false,"recoveryConfirmed":true,)"
              R"("createdAt":1,"updatedAt":1}])");
}

TEST_F(LocalVaults, NeverDependOnTheWriteAheadLog) {
    const auto log = cache_.folder / "cache.db-wal";
    store(sample("u1"));
    // The log must be cut to nothing after the write, so that the record stands in the database
    // file itself. A checkpoint that merely copied the pages would leave the log at its old
    // length.
    EXPECT_EQ(file_size(log), 0u);
    const auto confirm = [](LocalVaultRecord& record) -> Result<void, std::string> {
        record.recoveryConfirmed = true;
        return {};
    };
    ASSERT_TRUE(modify(cache_.database, cache_.keys, "u1", confirm, 2));
    EXPECT_EQ(file_size(log), 0u);
}

TEST_F(LocalVaults, AreRefusedWithAnyFieldThatCanNotBe) {
    store(sample("u1"));
    const auto row = read_authenticated_row<LocalVaultRow>(cache_.database, "").value()->record;
    const std::string salt = row.kdfSalt;

    // The field is the word expected in the error, and damage spoils one copy of the stored row.
    struct Case {
        std::string_view field;
        std::function<void(LocalVaultRow&)> damage;
    };

    // Swapping nonce and salt gives text that decodes but doesn't fit. Salt and costs belong
    // together, so either one without the other is refused. 4294967296 is 2^32, one more than 32
    // unsigned bits hold, and 2147483648 is 2^31, one more than a signed 32-bit number holds. The
    // second case spoils two fields and shows that the display name is checked before the wrapped
    // key.
    const Case cases[] = {
        {"display name", [](auto& row) { row.displayNameNonce.reset(); }},
        {"display name", [](auto& row) { row.displayNameCiphertext.reset(), row.encryptedDek = "?"; }},
        {"wrapped key", [](auto& row) { row.encryptedDek = "?"; }},
        {"key nonce", [](auto& row) { row.dekNonce = row.kdfSalt; }},
        {"key derivation", [](auto& row) { row.kdfSalt = ""; }},
        {"key derivation", [](auto& row) { row.kdfMemoryKib = row.kdfIterations = row.kdfParallelism = 0; }},
        {"salt", [](auto& row) { row.kdfSalt = row.dekNonce; }},
        {"memory cost", [](auto& row) { row.kdfMemoryKib = 4294967296; }},
        {"memory cost", [](auto& row) { row.kdfMemoryKib = -1; }},
        {"iteration count", [](auto& row) { row.kdfIterations = -1; }},
        {"parallelism", [](auto& row) { row.kdfParallelism = -1; }},
        {"key version", [](auto& row) { row.dekVersion = 2147483648; }},
        {"recovery blob", [](auto& row) { row.recoveryBlob = "?"; }},
        {"recovery nonce", [](auto& row) { row.recoveryNonce = ""; }},
    };
    for (const auto& [field, damage] : cases) {
        // Starts from the intact row each time, so damage doesn't add up.
        auto damaged = row;
        damage(damaged);
        // Writes a fresh, matching code. The refusal therefore comes from reading the fields and
        // not from the code.
        ASSERT_TRUE(
            write_authenticated_row(cache_.database, row_sql<LocalVaultRow>().upsert, damaged, cache_.keys));
        const auto refused = load("u1");
        ASSERT_FALSE(refused) << field;
        EXPECT_EQ(refused.error(),
                  CacheError::Corruption(fmt::format("Local vault record has an invalid {}", field)));
    }
}

TEST_F(LocalVaults, AreHiddenOneByOneWhenTheyAreDamaged) {
    store(sample("u3", 2));
    store(sample("u2", 3));
    store(sample("u1", 2));
    // Oldest first, and by user id where the times are equal, as for u1 and u3.
    EXPECT_EQ(listed(), "u1 u3 u2 ");
    // Plain SQL leaves the old code in place, which no longer fits the row. The list drops that
    // row and still shows the others.
    support::run(cache_.database, "UPDATE local_vault SET recoveryConfirmed = 1 WHERE userId = 'u3'");
    EXPECT_EQ(listed(), "u1 u2 ");
    EXPECT_EQ(load("u3").error().kind(), CacheError::Kind::Corruption);
    // The name is sealed for its account.
    support::run(cache_.database, "UPDATE local_vault SET userId = 'u4' WHERE userId = 'u1'");
    EXPECT_EQ(listed(), "u2 ");
}

TEST_F(LocalVaults, ChangeWholeOrNotAtAll) {
    store(sample("u1"));
    // The 9 is the time of the change. It ends up in updatedAt, while createdAt keeps its 1.
    const auto change = [&](const std::string& user_id, const Change& change) {
        return modify(cache_.database, cache_.keys, user_id, change, 9);
    };
    const auto rename = [](LocalVaultRecord& record) -> Result<void, std::string> {
        record.displayName = "new";
        return {};
    };
    // Changing an account that isn't there succeeds with an empty result and makes no record.
    EXPECT_FALSE(change("u2", rename).value());
    EXPECT_EQ(change("u1", rename).value()->updatedAt, 9);
    EXPECT_EQ(load("u1").value()->displayName, "new");
    EXPECT_EQ(load("u1").value()->createdAt, 1);

    // The callback alters the record before it fails, so this shows that the altered record is
    // thrown away.
    const auto refused = change("u1", [](LocalVaultRecord& record) -> Result<void, std::string> {
        record.displayName = "newer";
        return Fail(std::string("no"));
    });
    EXPECT_EQ(refused.error(), Refusal("no"));
    EXPECT_EQ(load("u1").value()->displayName, "new");
    // insert doesn't overwrite: a second record for the same user fails and the first one stays.
    EXPECT_EQ(insert(cache_.database, cache_.keys, sample("u1")).error().detail(),
              "Failed to store the local vault: UNIQUE constraint failed: local_vault.userId");
    EXPECT_EQ(load("u1").value()->displayName, "new");
}

TEST_F(LocalVaults, TakeANewPasswordOnlyInPlaceOfTheOneThatWasRead) {
    store(sample("u1"));
    // The wrap as it was before either change. replace_wrap gets it to compare with the one stored
    // at the time of writing.
    const auto read = load("u1").value()->wrap;
    const auto change_to = [&](std::uint8_t byte) {
        return modify(
            cache_.database, cache_.keys, "u1",
            [&](LocalVaultRecord& record) {
                return replace_wrap(record, read, DeviceWrap{Bytes(48, byte), {}});
            },
            9);
    };
    EXPECT_TRUE(change_to(1));
    // The first change has replaced the wrap, so the one read earlier no longer matches and byte 2
    // must not be stored.
    EXPECT_EQ(change_to(2).error(),
              "The password of this account changed meanwhile. Try again with the current one.");
    EXPECT_EQ(load("u1").value()->wrap, crypto::LocalVaultWrap(DeviceWrap{Bytes(48, 1), {}}));
}

} // namespace
} // namespace velith::cache::local_vault
