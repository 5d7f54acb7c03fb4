/*
 * Makes Ed25519 key pairs whose private half is encrypted under a data key, opens them again and
 * signs entries with them. Most cases encrypt a chosen seed through sealed_seed, so the public
 * key, signature or refusal is known beforehand. The last test joins the two halves of signing:
 * build_signed_message lays out the bytes, and sign_entry's signature must verify over exactly
 * these.
 */
#include "crypto/primitives.h"
#include "crypto/signing.h"
#include "support/bytes.h"
#include "support/keys.h"
#include "utils/base64.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::crypto {
namespace {

const auto dek = [] { return test::data_key().as_array(); };
// Sixteen Base64 characters give the 12 bytes of a ChaCha20-Poly1305 nonce. It must stay equal to
// the {} nonce used in sealed_seed.
constexpr std::string_view zero_nonce = "AAAAAAAAAAAAAAAA";

// The default aad is the one that opening a signing key expects; a seed sealed under "cek_wrap" is
// refused for that alone.
std::string sealed_seed(ByteView seed, std::string_view aad = "ed25519_signing_key") {
    return base64::encode(*chacha20poly1305_encrypt(seed, dek(), {}, aad));
}

TEST(Signing, MakesKeysThatOnlyTheDataKeyOpens) {
    const auto pair = generate_ed25519_keypair(dek()).value();
    const auto open = [&](KeyView key) {
        return sealed_signing_public_key(pair.encrypted_private_key, pair.private_key_nonce, key);
    };
    EXPECT_EQ(open(dek()), pair.public_key);
    EXPECT_EQ(open(test::counting_key().as_array()), std::nullopt);
    EXPECT_NE(generate_ed25519_keypair(dek()).value().public_key, pair.public_key);
    EXPECT_EQ(json::to_text(SigningKeyPair{"a", "b", "c"}),
              R"({"public_key":"a","encrypted_private_key":"b","private_key_nonce":"c"})");
}

// Test 1 of RFC 8032.
TEST(Signing, FollowsTheStandard) {
    const auto seed = test::from_hex("9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60");
    const auto key = open_signing_key(sealed_seed(seed), zero_nonce, dek()).value();
    EXPECT_EQ(to_hex(key.public_key()), "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    EXPECT_EQ(
        to_hex(key.sign({})),
        "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46b"
        "d25bf5f0595bbe24655141438e7a100b");
}

TEST(Signing, TellsWhyAKeyDoesNotOpen) {
    const auto sealed = sealed_seed(test::counting_key());
    const std::string refusal = "Authentication tag invalid or wrong key";

    // The first row has a bad key and a bad nonce and reports the key, which is thus decoded
    // first. The wrong nonce lengths are 11 and 13 bytes. Thirty-one bytes decrypt properly, so
    // their length is only refused afterwards.
    const struct {
        std::string key;
        std::string_view nonce;
        std::string detail;
    } rows[] = {
        {"AA=", "?", "Invalid Base64: Invalid padding"},
        {sealed, "AA", "Invalid nonce Base64: Invalid padding"},
        {sealed, "AAAAAAAAAAAAAAA=", "Invalid nonce length"},
        {sealed, "AAAAAAAAAAAAAAAAAA==", "Invalid nonce length"},
        {sealed, "AAAAAAAAAAAAAAAB", refusal},
        {sealed_seed(test::counting_key(), "cek_wrap"), zero_nonce, refusal},
        {sealed_seed(Bytes(31)), zero_nonce, "Invalid signing key length"},
    };

    for (const auto& [key, nonce, detail] : rows) {
        const auto signature = sign_entry(key, nonce, dek(), {});
        ASSERT_FALSE(signature) << detail;
        EXPECT_EQ(signature.error(), CryptoError::DecryptionFailed(detail));
        EXPECT_EQ(sealed_signing_public_key(key, nonce, dek()), std::nullopt);
    }
}

TEST(Signing, VouchesForEveryTextOfAnEntry) {
    // Eight texts with an 8-byte length before each: 8 * 8 = 64 bytes even when all are empty.
    EXPECT_EQ(build_signed_message({}), Bytes(64));
    const EntryToSign entry{"e1", "u1", "1", "cek", "nonce", "payload", "other nonce", "aad"};
    const auto message = build_signed_message(entry);
    // Lengths are little-endian. The first three texts take (8 + 2) + (8 + 2) + (8 + 1) = 29
    // bytes.
    EXPECT_EQ(to_hex(ByteView(message).first(29)), "0200000000000000"
                                                   "6531"
                                                   "0200000000000000"
                                                   "7531"
                                                   "0100000000000000"
                                                   "31");

    const SigningKey key(test::counting_key().as_array());
    const auto sealed = sealed_seed(test::counting_key());
    const auto signature = sign_entry(sealed, zero_nonce, dek(), entry).value();
    // Ed25519 uses no randomness when signing, so equal input gives an equal signature.
    EXPECT_EQ(signature, sign_entry(sealed, zero_nonce, dek(), entry).value());
    const auto bytes = *as_fixed<Signature>(base64::decode(signature).value());
    EXPECT_TRUE(verify_signature(key.public_key(), message, bytes));
    for (const auto text :
         {&EntryToSign::entryId, &EntryToSign::userId, &EntryToSign::cekVersion, &EntryToSign::encryptedCek,
          &EntryToSign::cekNonce, &EntryToSign::encryptedPayload, &EntryToSign::payloadNonce,
          &EntryToSign::payloadAad}) {
        auto changed = entry;
        changed.*text = "x";
        EXPECT_FALSE(verify_signature(key.public_key(), build_signed_message(changed), bytes));
    }
    // Moves the "k" across the border: "cek" + "nonce" and "ce" + "knonce" join to the same text,
    // and only the lengths tell them apart.
    auto moved = entry;
    moved.encryptedCek = "ce";
    moved.cekNonce = "knonce";
    EXPECT_NE(build_signed_message(moved), message);
}

} // namespace
} // namespace velith::crypto
