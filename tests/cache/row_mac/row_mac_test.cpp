/*
 * Checks the codes that protect cache rows and the sealing of single texts. mac_input turns a
 * record into bytes, compute_mac makes a code from them under a key and a label, and verify_mac
 * compares that with the stored text. The later tests write whole records with
 * write_authenticated_row, change them with plain SQL and expect verify to notice. They run for
 * six kinds of row, with sample values built from each record's member list.
 */
#include "cache/row_mac/row_kinds.h"
#include "cache/schema/schema.h"
#include "support/keys.h"
#include "support/test_cache.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace velith::cache {
namespace {

using test::counting_key;

// Uses the label of the record's own table, so equal bytes in two kinds of row don't share a code.
template <class Record>
std::string code_of(const Record& record) {
    return compute_mac(counting_key().as_array(), Record::table.label, mac_input(record));
}

TEST(RowMac, IsTheSameForGood) {
    const DeviceStateRow state{"u1", 1700000000000, 7};
    // In order: 01 for a value that is present, the length 2 in four bytes, "u1", then
    // 1700000000000 and 7 in eight bytes each, highest byte first.
    EXPECT_EQ(to_hex(mac_input(state)), "010000000275310000018bcfe568000000000000000007");
    // Fixed results, not computed ones. A change to the layout, the label or the order of fields
    // breaks them, and it would also make rows stored earlier fail their check.
    EXPECT_EQ(code_of(state), "JIHwtTrDutoJRbAXjgUbN9xsRbwcv7kUfBdgARQMUnA=");
    EXPECT_EQ(code_of(RememberedSessionRecord{"u1", "a", "b", 1, 1700000000000}),
              "YEdOorLRVdRmgIzms2MBbsFkumQV+5hPY7EIHHG6IRc=");
}

TEST(RowMac, TellsWhatIsAbsentFromWhatIsEmpty) {
    // A required text starts with its length and an optional one with a flag before that. Absent
    // is therefore 00 but empty is 0100000000, and one can't be passed off as the other. Lengths
    // count bytes, so "é" has 2, and -1 is written as eight bytes ff.
    EXPECT_EQ(to_hex(mac_input(LocalAccountRow{"u", "", std::nullopt, "", -1, 2, true, "é"})),
              "0000000175" // userId
              "00000000"
              "00"
              "0100000000"
              "ffffffffffffffff"
              "010000000000000002"
              "01"
              "00000002c3a9");
}

TEST(RowMac, IsRefusedInAnyOtherForm) {
    const auto key = counting_key().as_array();
    const Bytes input = {1, 2, 3};
    const std::string code = compute_mac(key, "label", input);
    EXPECT_TRUE(verify_mac(key, "label", input, code));
    // The label goes into the code, so a code made for one label doesn't pass under another.
    EXPECT_EQ(verify_mac(key, "other", input, code).error(),
              CacheError::Corruption("MAC verification failed for other"));
    // These decode but are no match. 40 characters give 30 bytes, four more give 33, and an empty
    // text gives none.
    for (const std::string& stored : {code.substr(0, 40), code.substr(0, 40) + "AAAA", std::string()})
        EXPECT_EQ(verify_mac(key, "label", input, stored).error(),
                  CacheError::Corruption("MAC verification failed for label"));
    // Missing padding, a leading space and a trailing line break are errors of encoding, so there
    // is one accepted spelling of a code among these.
    for (const std::string& stored : {code.substr(0, 43), " " + code, code + "\n"})
        EXPECT_TRUE(verify_mac(key, "label", input, stored)
                        .error()
                        .detail()
                        .starts_with("Invalid MAC encoding for label: Base64 decoding failed: "));
}

TEST(SealedText, OpensOnlyWhereItBelongs) {
    const auto key = counting_key().as_array();
    const auto sealed = seal_text(key, "a:u1", "Lärm").value();
    EXPECT_EQ(open_text(key, "a:u1", sealed), "Lärm");
    // Sealing the same text twice gives different ciphertexts.
    EXPECT_NE(seal_text(key, "a:u1", "Lärm").value().ciphertext, sealed.ciphertext);

    const auto failure = [&](std::string_view additional_data, const SealedText& text) {
        return open_text(key, additional_data, text).error().display();
    };
    const std::string corrupt = "Cache corruption detected: ";
    // The additional data isn't stored with the text. Opening it under another account's name
    // fails just as a wrong key would.
    EXPECT_EQ(failure("a:u2", sealed), corrupt + "Decryption failed. The password may be incorrect.");
    // This nonce is valid Base64 but has the wrong length, so it is refused before any decryption.
    EXPECT_EQ(failure("a:u1", {sealed.ciphertext, "AAAAAAAAAAAAAAAAAAAAAA=="}),
              corrupt + "Invalid nonce length");
    EXPECT_TRUE(
        failure("a:u1", {"?", sealed.nonce}).starts_with(corrupt + "Invalid ciphertext encoding: Base"));
    EXPECT_TRUE(
        failure("a:u1", {sealed.ciphertext, "?"}).starts_with(corrupt + "Invalid nonce encoding: Base"));
    // Sealing takes bytes that aren't UTF-8, and the check comes when the text is opened.
    EXPECT_TRUE(failure("a:u1", seal_text(key, "a:u1", "\xff").value())
                    .starts_with(corrupt + "Invalid UTF-8 payload: "));
}

template <class Record>
class AuthenticatedRows : public testing::Test {
  protected:
    // Fills every member without naming it, so a new field is covered as well. Text becomes the
    // member's name with a running number, and other types get 0 or 1. The offset keeps the texts
    // of two samples apart, which unique columns need.
    static Record sample(int offset) {
        Record record;
        int number = offset;
        boost::mp11::mp_for_each<json::MembersOf<Record>>([&](auto member) {
            auto& field = record.*member.pointer;
            using Field = std::remove_cvref_t<decltype(field)>;
            if constexpr (std::is_assignable_v<Field&, std::string>)
                field = fmt::format("{} {}", member.name, ++number);
            else
                field = Field(++number % 2);
        });
        return record;
    }

    // One letter a row, "-" where it is refused.
    std::string verified() {
        std::string found;
        char letter = 'a';
        // The letter moves on for a refused row too, so each row keeps its place: with the first
        // of two refused the result is "-b".
        for (const auto& row : read_authenticated_rows<Record>(database_, "ORDER BY rowid").value())
            found += verify(row, keys_) ? letter++ : (++letter, '-');
        return found;
    }

    void run(const std::string& statement) {
        const auto done = database_.run_batch(statement);
        ASSERT_TRUE(done) << statement << ": " << done.error().text;
    }

    support::TestCache cache_;
    // This reference and the next point into cache_, which therefore has to be declared first.
    Database& database_ = cache_.database;
    const CachedDeviceKeys& keys_ = cache_.keys;
};

using AllKinds = testing::Types<DeviceStateRow, LocalAccountRow, RememberedSessionRecord, OfflineSessionRow,
                                AccountRegistryRow, LocalVaultRow>;
TYPED_TEST_SUITE(AuthenticatedRows, AllKinds);

TYPED_TEST(AuthenticatedRows, AreRefusedOnceAnyColumnWasChanged) {
    for (int offset : {0, 100})
        ASSERT_TRUE(write_authenticated_row(this->database_, row_sql<TypeParam>().insert,
                                            this->sample(offset), this->keys_));
    ASSERT_EQ(this->verified(), "ab");
    const std::string table(TypeParam::table.name);
    // The columns come from the table and not from the record. A column that the code doesn't
    // cover would still verify after the change and fail here.
    for (const std::string& column : table_columns(this->database_, table).value()) {
        if (column == "singletonId")
            continue; // there is only one
        SCOPED_TRACE(table + "." + column);
        // Each column is changed alone and then put back. RELEASE is needed as well, because
        // ROLLBACK TO leaves the savepoint open.
        this->run("SAVEPOINT before");
        // Samples hold 0 or 1 as integers, so 1 - value is sure to differ, and text gets an x
        // added. Row 2 is left alone and must still verify.
        this->run(fmt::format("UPDATE {0} SET {1} = CASE WHEN typeof({1}) = 'integer' THEN 1 - {1} "
                              "ELSE {1} || 'x' END WHERE rowid = 1",
                              table, column));
        EXPECT_EQ(this->verified(), "-b");
        this->run("ROLLBACK TO before; RELEASE before");
    }
}

using RememberedRows = AuthenticatedRows<RememberedSessionRecord>;

TEST_F(RememberedRows, AreWrittenOverWithANewCode) {
    const auto& sql = row_sql<RememberedSessionRecord>();
    const auto write = [&](const std::string& statement, std::int32_t version) {
        return write_authenticated_row(database_, statement,
                                       RememberedSessionRecord{"u1", "", "", version, 0}, keys_);
    };
    // Gives -1 when there is no row or its code doesn't fit. A write that changed the version but
    // kept the old code would show up as -1.
    const auto version = [&] {
        const auto row =
            read_authenticated_row<RememberedSessionRecord>(database_, "WHERE userId = ?1", "u1").value();
        return row && verify(*row, keys_) ? row->record.dekVersion : -1;
    };
    // An update without a matching row isn't an error. It reports 0 rows and creates nothing.
    EXPECT_EQ(write(sql.update, 1), 0);
    EXPECT_EQ(version(), -1);
    EXPECT_EQ(write(sql.upsert, 2), 1);
    EXPECT_EQ(version(), 2);
    EXPECT_EQ(write(sql.upsert, 3), 1);
    EXPECT_EQ(version(), 3);
    EXPECT_EQ(write(sql.update, 4), 1);
    // insert fails on an existing user, and version 4 from the update before it stays.
    EXPECT_FALSE(write(sql.insert, 5));
    EXPECT_EQ(version(), 4);
}

TEST_F(RememberedRows, AreNotReadWithAValueOfAnotherType) {
    // Text, a fraction and 2^31, one more than a signed 32-bit number holds, are each turned down
    // instead of being converted or cut.
    for (const auto& [version, failure] : {std::pair("'x'", "column dekVersion holds text"),
                                           std::pair("1.5", "column dekVersion holds a real number"),
                                           std::pair("2147483648", "column dekVersion holds 2147483648")}) {
        // The code column is left empty, but that doesn't matter here: the wrong type already
        // stops the reading, before verify would be called.
        run(fmt::format("REPLACE INTO remembered_sessions VALUES ('u1', '', '', {}, 0, '')", version));
        const auto row = read_authenticated_row<RememberedSessionRecord>(database_, "");
        ASSERT_FALSE(row);
        EXPECT_TRUE(row.error().text.starts_with(failure)) << row.error().text;
    }
}

} // namespace
} // namespace velith::cache
