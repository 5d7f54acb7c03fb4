/*
 * Opens local vaults whose sealed bytes are written out as constants, once with the recovery words
 * and once per password wrap, and expects the same data key each time. Because those bytes are
 * fixed, a change in key derivation or sealing shows up here as a vault that no longer opens. The
 * other tests hold the lower limit on password length and the exact JSON text of an upgrade.
 */
#include "accounts/local_vaults/key_work.h"
#include "accounts/local_vaults/upgrade.h"
#include "support/keys.h"
#include "utils/base64.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::accounts {
namespace {

// Argon2 takes no less than 8 KiB of memory per lane, so one pass over one lane of 8 KiB is the
// least work it can be given.
constexpr crypto::Argon2Params cheap{8, 1, 1};

Bytes bytes(const char* base64) {
    return base64::decode(base64).value();
}

// The BIP-39 phrase for 256 zero bits has 24 words. The last one carries the checksum, which is
// why it differs from the other 23.
SecureString words_of_zeros() {
    SecureString words;
    for (int i = 0; i < 23; ++i)
        words.append("abandon ");
    return words.append("art");
}

// Vaults on people's disks were sealed like this.
TEST(LocalVaultKeys, OpenWhatWasEverSealed) {
    cache::LocalVaultRecord record{
        .userId = "3f1c0000-0000-4000-8000-000000000001",
        .recoveryBlob = bytes("nwblvVFUPn2Qs513fyAGAtseO7Nc9nN+Ct9JJS7zZPLeswqwmSJptVhcANPjwwMQ")};
    const LocalVaultSeal seal{cheap, test::data_key().as_array()};
    EXPECT_EQ(recover_local_vault(record, words_of_zeros(), {}, seal).value().dek, test::counting_key());

    // The opening call gets no cost besides the one in the record, so a wrap made at 262144 KiB, 3
    // passes and 2 lanes must open just as the cheap one does.
    for (const auto& [cost, sealed] : {
             std::pair{crypto::Argon2Params{262144, 3, 2},
                       "i4tx55R7PLuGlkq0/WepiZJZQG0QPJNTZauuDFT2HQA8KtMRAyHGnfw/WrxJqsh0"},
             std::pair{cheap, "mZjipd2paS/Gyn4S8JAQef1nTwGtCutPmC8YxEwvjgt7paSILN9yGOTyvyR/z8QK"},
         }) {
        crypto::PasswordWrap wrap;
        wrap.sealed = bytes(sealed);
        // The sealed bytes depend on this salt and on the cost; with either changed, the password
        // would derive another key.
        wrap.salt = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
        wrap.cost = cost;
        record.wrap = wrap;
        EXPECT_EQ(open_local_vault(record, SecureString("correct horse"), seal.device_key),
                  test::counting_key());
    }
}

TEST(LocalVaultKeys, TakePasswordsOfEightCharactersInAnyLanguage) {
    // Length is counted in characters, not bytes: seven keys of four UTF-8 bytes each make 28
    // bytes and are still refused, while eight spaces pass.
    for (const auto& [password, is_taken] : {
             std::pair{"1234567", false},
             std::pair{"12345678", true},
             std::pair{"        ", true},
             std::pair{"éééééééé", true},
             std::pair{"🔑🔑🔑🔑🔑🔑🔑", false},
         })
        EXPECT_EQ(wrap_local_dek(test::data_key().as_array(), SecureString(password), "u1",
                                 {cheap, test::counting_key().as_array()})
                      .has_value(),
                  is_taken)
            << password;
}

TEST(LocalVaultUpgrade, TellsServersAllTheyNeed) {
    // Members that are not set here must still appear in the text, with zeros, empty strings or
    // false.
    const LocalVaultUpgrade upgrade{
        .encryption = {.encryptedDek = {1}}, .dekVersion = 1, .recoveryBlob = "b"};
    EXPECT_EQ(json::to_text(upgrade),
              R"({"encryption":{"encryptedDek":[1],"dekNonce":[0,0,0,0,0,0,0,0,0,0,0,0],)"
              R"("argon2Salt":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0],)"
              R"("argon2Params":{"memoryKb":0,"iterations":0,"parallelism":0}},"dekVersion":1,)"
              R"("recoveryBlob":"b","recoveryNonce":"","recoveryConfirmed":false,"signingPublicKey":"",)"
              R"("encryptedSigningKey":"","signingKeyNonce":"","recoveryProofPublicKey":"",)"
              R"("recoveryProofKeySignature":""})");
}

} // namespace
} // namespace velith::accounts
