/*
 * Checks Base64 in its standard and URL forms, in both directions and into secret containers.
 * Decoding is strict: one byte sequence has exactly one accepted text, and the faults are compared
 * by wording and offset.
 */
#include "utils/base64.h"
#include "utils/secret.h"

#include <gtest/gtest.h>

using namespace velith;

namespace {

// Views the text without copying it, so the text has to outlive the span.
std::span<const std::uint8_t> bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

TEST(Base64, WritesBothAlphabetsAndReadsThemBack) {
    // The last row reaches both symbols in which the alphabets differ: fb ff fe splits into the
    // six-bit values 62, 63, 63, 62, written +//+ or -__-. The URL form carries no padding.
    const struct {
        std::string_view bytes, standard, url;
    } rows[] = {{"", "", ""},
                {"f", "Zg==", "Zg"},
                {"fo", "Zm8=", "Zm8"},
                {"foo", "Zm9v", "Zm9v"},
                {"foob", "Zm9vYg==", "Zm9vYg"},
                {"\xfb\xff\xfe", "+//+", "-__-"}};

    for (const auto& row : rows) {
        EXPECT_EQ(base64::encode(bytes(row.bytes)), row.standard);
        EXPECT_EQ(base64::encode_url(bytes(row.bytes)), row.url);
        EXPECT_TRUE(std::ranges::equal(*base64::decode(row.standard), bytes(row.bytes)));
        EXPECT_TRUE(std::ranges::equal(*base64::decode_url(row.url), bytes(row.bytes)));
    }
    EXPECT_EQ(base64::encode<SecureString>(bytes("fo")).view(), "Zm8=");
    // Eight symbols stand for six bytes, less two for the padding.
    EXPECT_EQ(base64::decode<SecretArray<std::uint8_t>>("Zm9vYg==")->size(), 4u);
}

TEST(Base64, RefusesWhatIsNotCanonical) {
    // A single leftover symbol holds six bits, too few for a byte, hence the length fault for 1
    // and 5. In "AB==" two symbols carry 12 bits for one byte; B is 1, so the four spare bits are
    // not zero and the text is refused. "AAB=" fails likewise on its two spare bits.
    const struct {
        std::string_view text, fault;
    } rows[] = {{"AA", "Invalid padding"},
                {"AA=", "Invalid padding"},
                {"AAAA=", "Invalid padding"},
                {"A", "Invalid input length: 1"},
                {"AAAAA", "Invalid input length: 5"},
                {"AA-_", "Invalid symbol 45, offset 2."},
                {"AA\nA", "Invalid symbol 10, offset 2."},
                {"AA==AAAA", "Invalid symbol 61, offset 2."},
                {"====", "Invalid symbol 61, offset 0."},
                {"AB==", "Invalid last symbol 66, offset 1."},
                {"AAB=", "Invalid last symbol 66, offset 2."}};

    for (const auto& row : rows) {
        const auto decoded = base64::decode(row.text);
        // Stops here on success, since there would be no error to read below.
        ASSERT_FALSE(decoded) << row.text;
        EXPECT_EQ(decoded.error(), CryptoError::Base64Decode(std::string(row.fault)));
    }
    // The URL decoder accepts neither padding nor the symbols of the standard alphabet.
    EXPECT_FALSE(base64::decode_url("Zg=="));
    EXPECT_FALSE(base64::decode_url("+//+"));
}

} // namespace
