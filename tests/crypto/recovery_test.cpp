/*
 * Checks that recovery words give the data key back, and that recovery proofs sign exactly the
 * expected text. Generating a recovery key gives words, a blob and a nonce, and all three are
 * needed to recover. The data key also yields a signing key for each account: sign_proof answers a
 * server's challenge with it, and sign_binding has the account's own key vouch for its public
 * half. The tests spell out the signed texts, so a changed format fails here.
 */
#include "crypto/primitives.h"
#include "crypto/recovery.h"
#include "crypto/recovery_proof.h"
#include "support/keys.h"
#include "utils/base64.h"
#include "utils/json.h"
#include "utils/text.h"

#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

// As a function it makes the key when it is used and not while static objects are being set up.
const auto dek = [] { return test::data_key().as_array(); };

TEST(Recovery, GivesTheDataKeyBackForItsWords) {
    // Both come from the same data key, yet the words must differ, as each call makes a new
    // recovery key.
    const auto made = generate_recovery_key(dek()).value();
    const auto other = generate_recovery_key(dek()).value();
    EXPECT_EQ(text::split_words(made.recovery_key_mnemonic.view()).size(), 24u);
    EXPECT_NE(made.recovery_key_mnemonic, other.recovery_key_mnemonic);

    // Keeps the nonce of the first recovery key, so only words and blob vary.
    const auto recover = [&](std::string_view words, ByteView blob) {
        return recover_dek_with_recovery_key(words, blob, made.recovery_nonce);
    };
    EXPECT_EQ(recover(made.recovery_key_mnemonic.view(), made.recovery_blob).value(), test::data_key());
    // The other words are valid and pass the checksum, so it is the tag of the blob that refuses
    // them.
    EXPECT_EQ(recover(other.recovery_key_mnemonic.view(), made.recovery_blob).error(),
              CryptoError::DecryptionFailed("Authentication tag invalid or wrong key"));

    // With "about" these become 12 words with a correct checksum, but they stand for 16 bytes and
    // are refused for their length. With "abandon" as the twelfth the checksum is wrong, and that
    // is what gets reported.
    const std::string eleven = "abandon abandon abandon abandon abandon abandon abandon abandon abandon "
                               "abandon abandon ";
    EXPECT_EQ(recover(eleven + "about", made.recovery_blob).error(),
              CryptoError::RecoveryKey("Invalid recovery key length"));
    EXPECT_EQ(recover(eleven + "abandon", made.recovery_blob).error(),
              CryptoError::RecoveryKey("Invalid recovery key: the checksum does not match"));

    // Key and words stand for the same 32 bytes, and the label is the one that recovery uses, so
    // the tag fits. What is left to refuse is the content, 16 bytes where a data key has 32.
    const auto short_key = *chacha20poly1305_encrypt(Bytes(16), SecureBytes(32).as_array(),
                                                     made.recovery_nonce, "recovery_wrap");
    EXPECT_EQ(recover(eleven + eleven + "abandon art", short_key).error(),
              CryptoError::RecoveryKey("Decrypted DEK has invalid length"));
}

TEST(Recovery, IsWrittenForThePage) {
    // Bytes are written as arrays of numbers and not as base64. The 255 shows that they go out
    // unsigned, and the empty nonce gives twelve zeros.
    const RecoveryKeyResult result{SecureString("some words"), {1, 255}, {}};
    EXPECT_EQ(json::to_secret_text(result).view(),
              R"({"recovery_key_mnemonic":"some words","recovery_blob":[1,255],)"
              R"("recovery_nonce":[0,0,0,0,0,0,0,0,0,0,0,0]})");
}

TEST(RecoveryProof, SignsWhatTheServerAsked) {
    // 43 characters from the URL form of base64, the length that 32 bytes have without padding.
    const std::string challenge = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLM-_09";
    for (const std::string purpose : {"complete-recovery", "replace-recovery-key"}) {
        const auto signature = sign_proof(dek(), "u1", purpose, challenge).value();
        // Label, account, purpose and challenge each have a line of their own. A line break inside
        // the account would shift these lines, and such an id is refused below.
        EXPECT_TRUE(verify_signature(proof_public_key(dek(), "u1"),
                                     as_bytes("velith-recovery-proof-v1\nu1\n" + purpose + "\n" + challenge),
                                     signature));
    }
    // The account goes into the derivation, so one data key gives each of these accounts another
    // proof key.
    EXPECT_NE(proof_public_key(dek(), "a"), proof_public_key(dek(), "ab"));

    // The first rows have several faults and so fix the order: account, then purpose, then
    // challenge. The challenges are one character too long, one too short, and twice of the right
    // length but with "=" or "+", which the unpadded URL form does not have.
    const struct {
        std::string account, purpose, challenge, refusal;
    } rows[] = {
        {"", "?", "", "Invalid account id"},
        {"u1\nu2", "?", "", "Invalid account id"},
        {"u1", "complete_recovery", "", "Unknown recovery proof purpose: complete_recovery"},
        {"u1", "complete-recovery", challenge + "a", "Invalid recovery proof challenge"},
        {"u1", "complete-recovery", challenge.substr(1), "Invalid recovery proof challenge"},
        {"u1", "complete-recovery", challenge.substr(1) + "=", "Invalid recovery proof challenge"},
        {"u1", "complete-recovery", challenge.substr(1) + "+", "Invalid recovery proof challenge"},
    };

    for (const auto& [account, purpose, asked, refusal] : rows)
        EXPECT_EQ(sign_proof(dek(), account, purpose, asked).error(), refusal);
}

TEST(RecoveryProof, IsBoundToTheAccountsOwnKey) {
    const SigningKey account_key(test::counting_key().as_array());
    const auto proof_key = proof_public_key(dek(), "u1");
    const auto signature = sign_binding(account_key, "u1", proof_key).value();
    // The account key signs the proof key as base64 text, behind a label that differs from the one
    // for proofs, so neither signature can stand in for the other.
    EXPECT_TRUE(verify_signature(account_key.public_key(),
                                 as_bytes("velith-recovery-proof-key-v1\nu1\n" + base64::encode(proof_key)),
                                 signature));
    for (const char* account : {"", "u1\n"})
        EXPECT_EQ(sign_binding(account_key, account, proof_key).error(), "Invalid account id");
}

} // namespace
} // namespace velith::crypto
