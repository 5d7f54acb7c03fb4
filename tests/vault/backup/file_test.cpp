/*
 * Seals and opens encrypted backup files and compares the outcome with exact plaintexts, messages
 * and fixed values. Many checks take a stored sample or a freshly sealed file, change one detail
 * and hand it to open, which gives back either the plaintext or one of a few user messages. The
 * others pin down what older files depend on: derived keys, the texts authenticated along with the
 * data, and the written form.
 */
#include "crypto/agreement.h"
#include "crypto/primitives.h"
#include "sample.h"
#include "slow_steps.h"
#include "support/keys.h"
#include "utils/base64.h"
#include "utils/json.h"
#include "utils/text.h"
#include "vault/backup/auth_secret.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace velith::vault::backup_file {
namespace {

using test::json_text;
using test::outcome;

// 8192 KiB, one pass and one lane are the smallest values that open accepts, as the table below
// shows: 8191, or a zero for either of the others, is refused.
constexpr crypto::Argon2Params low_cost{8192, 1, 1};
const SecureString password("correct horse");
const crypto::SecureBytes auth_secret(Bytes(32, 7));
const std::string no_backup = "This is not a velith backup";
const std::string unknown = "This backup uses an unknown encryption";
const std::string unsupported = "This backup has unsupported encryption parameters";
const std::string changed = "Wrong password, or the backup was changed";

std::string opened(std::string_view file, const SecureString& with = password) {
    const auto plaintext = open(file, with);
    return plaintext ? std::string(as_text(*plaintext)) : plaintext.error().user_message();
}

std::string sealed_for_recipient(std::string_view plaintext) {
    const auto recipient = new_recipient(password, low_cost, auth_secret.as_array()).value();
    return seal_to_recipient(as_bytes(plaintext), recipient, auth_secret.as_array()).value();
}

TEST(BackupFile, SaysWhatIsWrongWithIt) {
    const test::SlowSteps steps;
    const std::string block = "'recipient': {'publicKey': '', 'ephemeralPublicKey': '', "
                              "'sealedKey': {'nonce': '', 'data': ''}}, 'kdf'";
    // A row gives a text in the sample, its replacement and the expected answer. Values out of
    // range are unsupported, while allowed but different ones, such as 8193 or 1048576 KiB, get as
    // far as decryption and fail there. Mode and recipient block must agree: either without the
    // other is damaged. A second 'format' member is refused even though it repeats the same value.
    // Sixteen base64 characters hold a nonce of 12 bytes; with '=' in place of the last they hold
    // only 11.
    const std::array<std::string, 3> cases[] = {
        {"'kdf'", "'note': [1], 'recipient': null, 'kdf'", "done"},
        {"'kdf'", "'format': 'velith-vault-backup', 'kdf'", no_backup},
        {"'\n}", "'\n}x", no_backup},
        {"'\n}", "'\n} \n", "done"},
        {"vault-backup", "vault", no_backup},
        {"'version': 2", "'version': 2.0", no_backup},
        {"'version': 2", "'version': 3", "This backup was made by a newer version of velith (format 3)"},
        {"'version': 2", "'version': 0", "This backup was made by a newer version of velith (format 0)"},
        {"'version': 2", "'version': 1", unknown},
        {"2,\n  'mode': 'password',", "1,", changed},
        {"'mode': 'password',", "", unknown},
        {"'password'", "null", unknown},
        {"'password'", "'other'", unknown},
        {"'password'", "'recipient'", damaged},
        {"'kdf'", block, damaged},
        {"chacha20", "xchacha20", unknown},
        {"argon2id", "argon2i", unknown},
        {"8192", "8191", unsupported},
        {"8192", "8193", changed},
        {"8192", "1048576", changed},
        {"8192", "1048577", unsupported},
        {"'iterations': 1", "'iterations': 0", unsupported},
        {"'iterations': 1", "'iterations': 10", changed},
        {"'iterations': 1", "'iterations': 11", unsupported},
        {"'parallelism': 1", "'parallelism': 0", unsupported},
        {"'parallelism': 1", "'parallelism': 16", changed},
        {"'parallelism': 1", "'parallelism': 17", unsupported},
        {"ODw==", "ODw", damaged},
        {"ODw==", "O", damaged},
        {"AAAAAAAAAAAAAAAA", "AAAAAAAAAAAAAAA=", damaged},
        {"'4tjO", "' 4tjO", damaged},
    };
    for (const auto& [from, to, answer] : cases) {
        auto file = test::sample_backup;
        // The size is taken before json_text has changed the quotes, which works only because it
        // replaces them one for one. A text that is not in the sample makes replace throw, so a
        // stale row cannot pass unnoticed.
        file.replace(file.find(json_text(from)), from.size(), json_text(to));
        EXPECT_EQ(outcome(open(file, password)), answer) << to;
    }
    auto one_line = test::sample_backup;
    // Line breaks are not authenticated, so a file that has lost them still opens.
    std::erase(one_line, '\n');
    EXPECT_EQ(outcome(open(one_line, password)), "done");
    EXPECT_EQ(opened(test::sample_backup, SecureString()), changed);
}

TEST(BackupFile, IsWrittenAsItWasRead) {
    EXPECT_EQ(encode_file(json::read<BackupFile>(test::sample_backup).value()), test::sample_backup);
}

TEST(BackupFile, NeverOpensWithAByteChanged) {
    test::SlowSteps steps;
    steps.cheap_from = 0; // then only the associated data tells that the cost was changed
    // Flipping the lowest bit turns the version's '2' into '3', hence the message about a newer
    // version.
    const std::set<std::string> refusals = {
        no_backup, unknown, unsupported,
        changed,   damaged, "This backup was made by a newer version of velith (format 3)"};
    for (auto file :
         {seal_with_password(as_bytes("text"), password, low_cost).value(), sealed_for_recipient("text")}) {
        // Without this, a file that does not open at all would pass the loop below.
        ASSERT_EQ(opened(file), "text");
        for (char& byte : file) {
            byte ^= 1;
            EXPECT_TRUE(refusals.contains(opened(file))) << file;
            byte ^= 1;
        }
    }
}

TEST(BackupFile, OfVersion1StillOpens) {
    auto file = json::read<BackupFile>(test::sample_backup).value();
    file.version = 1;
    file.mode.reset();
    const auto key = derive(file.kdf, password).value();
    // The authenticated text is written out here instead of taken from header_aad, so a change
    // there cannot alter both sides alike. It has no mode, which version 1 lacks.
    file.data = base64::encode(*crypto::chacha20poly1305_encrypt(
        as_bytes("old"), key.as_array(), {},
        "format:velith-vault-backup|version:1|kdf:argon2id|memoryKiB:8192|iterations:1|parallelism:1"
        "|salt:AAECAwQFBgcICQoLDA0ODw==|cipher:chacha20-poly1305|nonce:AAAAAAAAAAAAAAAA"));
    EXPECT_EQ(opened(*encode_file(file)), "old");
}

TEST(BackupFile, KeepsTheKeysAndTextsThatFilesDependOn) {
    const auto own = test::counting_key().as_array();
    const auto ephemeral = test::vault_key().as_array();
    const std::string own_text = "j0DFrbaPJWJK5bIU6nZ6bslNgp09e14a0bpvPiE4KF8=";
    const std::string ephemeral_text = "NYBy1jZYgNGu6jKa35EhODhR7SGijjt16WXQ0s0WYlQ=";
    // X25519 gives both sides the same secret, from one's private key and the other's public key.
    // The two texts keep their order whichever side derives the key.
    for (const auto& [mine, other] : {std::pair(own, ephemeral), std::pair(ephemeral, own)})
        EXPECT_EQ(to_hex(*recipient_file_key(mine, crypto::x25519_public_key(other), auth_secret.as_array(),
                                             ephemeral_text, own_text)),
                  "3e743cd97d4837820c4ee35307d0769181f8ca07267469de2b80ebd90842a442");
    EXPECT_EQ(to_hex(backup_auto::auth_wrap_key(ephemeral, "u1", own_text).key),
              "0860d42f63b55c0aa6e03f52d0ced326072ace8850a9019a4b6bafe4bbe16a30");

    // The values all differ, so a swapped or dropped field shows in the expected text. The data,
    // X, does not appear there.
    const BackupFile file{"F",        2,  "M", {"K", 3, 4, 5, "S"}, RecipientHeader{"P", "E", {"N", "D"}},
                          {"C", "O"}, "X"};
    const std::string kdf = "|kdf:K|memoryKiB:3|iterations:4|parallelism:5|salt:S";
    EXPECT_EQ(header_aad(file), "format:F|version:2|mode:M" + kdf +
                                    "|cipher:C|nonce:O|recipient:P|ephemeral:E|sealedNonce:N|sealedKey:D");
    EXPECT_EQ(sealed_key_aad("P", file.kdf), "velith-vault-backup|recipient:P" + kdf);
}

TEST(BackupFile, ForARecipientTakesMoreThanItsPublicKeyToMake) {
    const auto recipient = new_recipient(password, low_cost, auth_secret.as_array()).value();
    const auto seal = [&](const crypto::SecureBytes& secret) {
        return seal_to_recipient(as_bytes("text"), recipient, secret.as_array()).value();
    };
    EXPECT_EQ(opened(seal(auth_secret)), "text");
    EXPECT_EQ(opened(seal(auth_secret), SecureString("another one")), changed);
    // Opening takes only the password. A file made with another secret must therefore give itself
    // away there, with the same answer as a wrong password.
    EXPECT_EQ(opened(seal(test::data_key())), changed);

    auto first = json::read<BackupFile>(seal(auth_secret)).value();
    const auto second = json::read<BackupFile>(seal(auth_secret)).value();
    EXPECT_NE(first.recipient->ephemeralPublicKey, second.recipient->ephemeralPublicKey);
    EXPECT_NE(first.cipher.nonce, second.cipher.nonce);
    first.recipient->ephemeralPublicKey = base64::encode(Bytes(32));
    EXPECT_EQ(opened(*encode_file(first)), damaged);
}

TEST(BackupFile, NeedsAPasswordOfEightCharacters) {
    const std::string too_short = "The backup password needs at least 8 characters";
    // Characters count, not bytes: these seven take 14 bytes in UTF-8 and are still too few.
    EXPECT_EQ(outcome(seal_with_password({}, SecureString("äääääää"), low_cost)), too_short);
    EXPECT_EQ(outcome(new_recipient(SecureString("1234567"), low_cost, auth_secret.as_array())), too_short);
    EXPECT_EQ(outcome(seal_with_password({}, SecureString("ääääääää"), low_cost)), "done");
}

TEST(BackupFile, IsNotWrittenWhenItCouldNotBeReadBack) {
    BackupFile file;
    // An 'A' needs no escaping in JSON and adds one byte, so the file reaches the limit exactly
    // and the next 'A' exceeds it.
    file.data.assign(most_file_bytes - encode_file(file)->size(), 'A');
    EXPECT_EQ(outcome(encode_file(file)), "done");
    file.data += 'A';
    EXPECT_EQ(outcome(encode_file(file)),
              "Failed to write backup: 67108865 bytes, and at most 67108864 can be read back");
}

} // namespace
} // namespace velith::vault::backup_file
