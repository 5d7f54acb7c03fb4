/*
 * Checks the building blocks that the other crypto code rests on: authenticated encryption, HKDF,
 * Argon2id and the key container. Encryption is tested by round trips with random keys, and then
 * with one input changed at a time. HKDF is held against published vectors, Argon2id against its
 * refusals and by comparing its outputs with each other. The container test reads released memory
 * to see that key bytes were wiped.
 */
#include "crypto/primitives.h"
#include "support/bytes.h"

#include <gtest/gtest.h>
#include <numeric>

namespace velith::crypto {
namespace {

const std::string wrong_key = "Decryption failed: Authentication tag invalid or wrong key";

Salt counting_salt() {
    Salt salt;
    std::iota(salt.begin(), salt.end(), 0);
    return salt;
}

TEST(Primitives, SealAndOpenOnlyWithTheSameInputs) {
    const auto key = random_key();
    const auto nonce = random_nonce();
    const auto sealed = *chacha20poly1305_encrypt(as_bytes("text"), key.as_array(), nonce, "bound");
    // 4 bytes of text and a 16-byte tag. The nonce is not part of the output, so the caller has to
    // keep it.
    ASSERT_EQ(sealed.size(), 20u);
    EXPECT_EQ(as_text(*chacha20poly1305_decrypt(sealed, key.as_array(), nonce, "bound")), "text");

    // True only for this exact message, so a failure for some other reason does not count as a
    // refusal.
    const auto refused = [&](ByteView bytes, const SecureBytes& k, const Nonce& n, std::string_view aad) {
        const auto opened = chacha20poly1305_decrypt(bytes, k.as_array(), n, aad);
        return !opened && opened.error().display() == wrong_key;
    };
    auto other = sealed;
    other[0] ^= 1;
    EXPECT_TRUE(refused(other, key, nonce, "bound"));
    // Empty input is shorter than a tag and still gives the same message as a wrong key.
    EXPECT_TRUE(refused({}, key, nonce, "bound"));
    EXPECT_TRUE(refused(sealed, random_key(), nonce, "bound"));
    EXPECT_TRUE(refused(sealed, key, random_nonce(), "bound"));
    EXPECT_TRUE(refused(sealed, key, nonce, "bounds"));
}

TEST(Primitives, AnEmptyTextIsOnlyATag) {
    const auto key = random_key();
    const auto sealed = *chacha20poly1305_encrypt({}, key.as_array(), {}, "");
    EXPECT_EQ(sealed.size(), 16u);
    EXPECT_TRUE(chacha20poly1305_decrypt(sealed, key.as_array(), {}, "")->empty());
}

// Test case 1 and 2 of RFC 5869.
TEST(Primitives, HkdfFollowsTheStandard) {
    // The salt comes first and the key material second; swapped, they give another key.
    const auto key = hkdf_extract(test::from_hex("000102030405060708090a0b0c"), Bytes(22, 0x0b));
    EXPECT_EQ(to_hex(hkdf_expand(key, "\xf0\xf1\xf2\xf3\xf4\xf5\xf6\xf7\xf8\xf9", 42)),
              "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");
    // The one-step form takes no salt, and here the info text is empty too. 42 bytes need two
    // 32-byte blocks, with the second cut to 10.
    EXPECT_EQ(to_hex(hkdf_sha256(Bytes(22, 0x0b), "", 42)),
              "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8");
    // HKDF counts its blocks in one byte, so 255 blocks of 32 bytes are the limit: 8160. One byte
    // more is a mistake of the caller and throws.
    EXPECT_EQ(hkdf_sha256(key, "x", 8160).size(), 8160u);
    EXPECT_THROW(hkdf_sha256(key, "x", 8161), std::logic_error);
}

TEST(Primitives, Argon2ChecksItsParametersInOrder) {
    // The numbers are memory, passes and lanes. Rows with two faults fix the order of the checks:
    // {4, 1, 0} reports the memory before the lanes, and {16, 0, 3} the memory before the passes.
    // Each lane needs 8 units of memory, so 3 lanes need 24 and 16 is too small. Yet {8, 1,
    // 0x1000000} reports the lanes, so their limit is checked before the memory per lane.
    const struct {
        Argon2Params params;
        const char* reason;
    } cases[] = {
        {{7, 1, 1}, "memory cost is too small"},  {{4, 1, 0}, "memory cost is too small"},
        {{8, 1, 0}, "not enough threads"},        {{8, 1, 0x1000000}, "too many threads"},
        {{16, 1, 3}, "memory cost is too small"}, {{16, 0, 3}, "memory cost is too small"},
        {{8, 0, 1}, "time cost is too small"},
    };

    for (const auto& [params, reason] : cases) {
        const auto key = argon2id_derive(as_bytes("password"), {}, params);
        ASSERT_FALSE(key);
        EXPECT_EQ(key.error(), CryptoError::Argon2(std::string("Invalid Argon2 parameters: ") + reason));
    }
}

TEST(Primitives, Argon2Derives) {
    const auto derive = [](const Argon2Params& params) {
        return to_hex(*argon2id_derive(as_bytes("password"), counting_salt(), params));
    };
    // More lanes than any machine has cores.
    EXPECT_EQ(derive({512, 1, 64}), derive({512, 1, 64}));
    // The number of lanes is part of the calculation, so it must be kept with the other parameters
    // to get the same key again.
    EXPECT_NE(derive({64, 1, 2}), derive({64, 1, 1}));
}

// The memory stays with the arena, so it can be looked at.
TEST(Primitives, ADroppedKeyLeavesOnlyZeros) {
    const std::uint8_t *grown, *dropped;
    {
        SecureBytes key(Bytes(20, 0x42));
        grown = key.data();
        key.append(Bytes(20, 0x42).data(), 20);
        dropped = key.data();
        // Shows that the append moved the key to new memory. Had it stayed in place, the first
        // check below would look at the same bytes as the second.
        ASSERT_NE(grown, dropped);
        key.resize(5); // the rest is spare room from here
    }
    EXPECT_EQ(Bytes(grown, grown + 20), Bytes(20));
    // All 40 bytes are checked although the key was cut to 5. Wiping only the current size would
    // leave 35 bytes of it behind.
    EXPECT_EQ(Bytes(dropped, dropped + 40), Bytes(40));
}

TEST(Primitives, AKeyHas32Bytes) {
    EXPECT_EQ(SecureBytes(32).as_array().size(), 32u);
    EXPECT_THROW((void)SecureBytes(31).as_array(), std::logic_error);
}

} // namespace
} // namespace velith::crypto
