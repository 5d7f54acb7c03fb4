/*
 * Checks the text helpers on white space, UTF-8, control characters, case, normal forms and
 * numbers. Most expectations sit at an edge, where a simpler rule would give a different answer:
 * bytes that only look like white space, sequences that are cut short, or characters next to the
 * letters in ASCII.
 */
#include "utils/number.h"
#include "utils/text.h"

#include <gtest/gtest.h>

using namespace velith;
using namespace std::literals;

namespace {

TEST(Text, KnowsAllWhiteSpace) {
    int count = 0;
    // Goes through all code points; 25 have Unicode's White_Space property. The zero width space
    // U+200B isn't one of them, so trim leaves it in place below.
    for (char32_t c = 0; c <= 0x10ffff; ++c)
        count += text::is_white_space(c);
    EXPECT_EQ(count, 25);
    EXPECT_EQ(text::trim("\u3000\u0085 \ta\u200bb\u00a0\u2028\n"), "a\u200bb");
    EXPECT_EQ(text::trim(" \u2003 "), "");
    EXPECT_EQ(text::trim("\xa0x\x80\x85"), "\xa0x\x80\x85"); // bytes of white space in bad sequences are none
    // Runs of white space count as one gap here and give no empty words, while split keeps an
    // empty part for each extra separator.
    EXPECT_EQ(text::split_words(" a\u2009\u2009b\tc "), (std::vector{"a"sv, "b"sv, "c"sv}));
    EXPECT_EQ(text::split(",a,,b", ','), (std::vector{""sv, "a"sv, ""sv, "b"sv}));
}

TEST(Text, ReplacesWhatIsNotUtf8) {
    const struct {
        std::string_view bytes, text;
    } rows[] = {{"plain, and longer than eight", "plain, and longer than eight"},
                {"gr\u00fc\u00df \u20ac \U0001f600", "gr\u00fc\u00df \u20ac \U0001f600"},
                {"a\xff"
                 "b\xc0\x80",
                 "a\ufffdb\ufffd\ufffd"},                         // no lead byte, a long form
                {"\xe2\x82|\xf0\x9f\x98", "\ufffd|\ufffd"},       // cut short: one for each
                {"\xed\xa0\x80", "\ufffd\ufffd\ufffd"},           // a surrogate
                {"\xf4\x90\x80\x80", "\ufffd\ufffd\ufffd\ufffd"}, // beyond the last code point
                {"twelve plain\xfc", "twelve plain\ufffd"},
                {"a\0b"sv, "a\0b"sv}};

    for (const auto& row : rows) {
        EXPECT_EQ(text::to_utf8(row.bytes), row.text);
        // A text is valid exactly when replacing changes nothing, so the rows need no separate
        // flag. Broken bytes are counted as the replacements they would become.
        EXPECT_EQ(text::is_utf8(row.bytes), row.bytes == row.text);
        EXPECT_EQ(text::count_code_points(row.bytes), text::count_code_points(row.text));
    }
    // The offset counts bytes from 0: "gr" and two letters of two bytes make 6, and the plain rest
    // adds 19.
    EXPECT_EQ(text::check_utf8("gr\u00fc\u00df, longer than eight\xfc").error(), "invalid UTF-8 at byte 25");
}

TEST(Text, CutsWithoutControls) {
    // The limit counts code points that are kept, not bytes or dropped controls: [, 1, m, the euro
    // sign and x make 5.
    EXPECT_EQ(text::without_controls("\x1b[1m\r\n\u20ac\u0085\u007fxyz", 5), "[1m\u20acx");
    EXPECT_EQ(text::without_controls("a\tb"), "ab");
}

TEST(Text, LowersAsciiOrEverything) {
    EXPECT_EQ(text::ascii_lower("AZ[\u00c4"), "az[\u00c4");
    // Full lowering can lengthen a text, as U+0130 becomes i and a combining dot, and depends on
    // position: a sigma at the end of a word takes its final form.
    EXPECT_EQ(text::lower("AZ\u00c4\u0130\u03a3"), "az\u00e4i\u0307\u03c2");
    EXPECT_TRUE(text::equal_ignoring_ascii_case("Content-Type", "content-tYPE"));
    // These two differ by the same bit 0x20 as a letter's two cases, but they aren't letters.
    EXPECT_FALSE(text::equal_ignoring_ascii_case("@", "`"));
}

TEST(Text, DecomposesForComparison) {
    EXPECT_EQ(text::decompose("").view(), "");
    // Compatibility forms are resolved as well: the ligature becomes f and i, the wide space and
    // wide A their plain forms. Case stays as it is.
    EXPECT_EQ(text::decompose("\u00e9\ufb01\u3000\uff21\xff").view(), "e\u0301fi A\ufffd");
    EXPECT_EQ(text::compose("e\u0301\ufb01\u3000\uff21\xff"), "\u00e9fi A\ufffd");
}

TEST(Text, IsANumberOnlyAsAWhole) {
    // The last one is a proper number, but one more than 16 bits can hold.
    for (const auto* text : {"", "+", "x", " 1", "1 ", "1x", "0x1", "++1", "+-1", "65536"}) {
        EXPECT_FALSE(text::read_number<std::uint16_t>(text)) << text;
        EXPECT_FALSE(text::read_number_after_plus<std::uint16_t>(text)) << text;
    }
    EXPECT_EQ(text::read_number<std::uint16_t>("065535"), 65535);
    EXPECT_EQ(text::read_number<int>("+1"), std::nullopt);
    EXPECT_EQ(text::read_number_after_plus<int>("+1"), 1);
    EXPECT_EQ(text::read_number_after_plus<int>("-1"), -1);
    // The plus is taken off just once, and no other sign may follow it.
    EXPECT_EQ(text::read_number_after_plus<int>("+-1"), std::nullopt);
    EXPECT_EQ(text::read_number_after_plus<unsigned>("-1"), std::nullopt);
}

} // namespace
