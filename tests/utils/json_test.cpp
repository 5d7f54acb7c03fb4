/*
 * Reads JSON texts into structs, an enum, a variant, standard types and free values, and compares
 * what comes out with literals. The specializations of json::words, json::refuses_unknown and
 * json::tags set how the test types are read, and outcome() turns success and failure alike into
 * one string, so a single table covers both. The later tests parse without a target type, feed
 * malformed or broken texts, move special characters through long strings, and use inputs big
 * enough to show a waste of memory or time.
 */
#include "utils/json.h"

#include <boost/describe.hpp>
#include <gtest/gtest.h>

using namespace velith;

namespace {

enum class Mode { file_editor, terminal, welcome };

struct Point {
    std::int32_t x;
    // A missing member leaves this empty, and an empty one is still written: {"x":1} comes back as
    // {"x":1,"y":null}.
    std::optional<std::uint16_t> y;
};
BOOST_DESCRIBE_STRUCT(Point, (), (x, y))

struct Strict {
    std::string name;
    // Left out of the output when it is missing from the input, unlike an empty std::optional,
    // which is written as null.
    json::Omitted<bool> on;
    // When missing it becomes false and is written as such. An explicit null is still refused,
    // since only absence calls up the default.
    json::Defaulted<bool> flag;
};
BOOST_DESCRIBE_STRUCT(Strict, (), (name, on, flag))

struct WordOfCpp {
    // The JSON key is `private`, without the underscore that keeps the C++ name apart from the
    // keyword. A text with `private_` therefore lacks the field.
    bool private_;
};
BOOST_DESCRIBE_STRUCT(WordOfCpp, (), (private_))

using Shape = std::variant<Point, Strict>;

} // namespace

// A specialization must stand in a namespace that encloses its template's, so these follow the end
// of the anonymous namespace.
template <>
inline constexpr auto json::words<Mode> = std::to_array<json::Word<Mode>>(
    {{Mode::file_editor, "file-editor"}, {Mode::terminal, "terminal"}, {Mode::welcome, "welcome"}});
// Turns a misspelt key such as `nme` into an error that lists the known fields. Point has no such
// line, so its reader passes over `extra`.
template <>
inline constexpr bool json::refuses_unknown<Strict> = true;
// The names follow the order of the variant's alternatives: "point" selects Point, "strict"
// selects Strict. The key `kind` may stand anywhere in the input, is written first, and isn't an
// unknown field even to Strict.
template <>
inline constexpr json::Tags<2> json::tags<Shape> = {"Shape", "kind", {"point", "strict"}};

// Reads a T and writes it back, or returns the error message. As each instance has the same
// signature, the table below can hold readers of different types as plain function pointers.
template <class T>
std::string outcome(std::string_view text) {
    auto value = json::read<T>(text);
    return value ? json::to_text(*value) : value.error();
}

TEST(Json, ReadsAndWritesRecordsOrSaysWhatIsWrong) {
    struct Case {
        std::string (*read)(std::string_view);
        std::string_view text;
        std::string_view expected;
    } cases[] = {
        {outcome<Point>, R"({"extra":[1,{"a":null}],"x":-5,"y":7})", R"({"x":-5,"y":7})"},
        {outcome<Point>, R"( {"x" : 1} )", R"({"x":1,"y":null})"},
        {outcome<Point>, R"({"y":1})", "missing field `x`"},
        {outcome<Point>, R"({"x":1,"x":2})", "duplicate field `x`"},
        {outcome<Point>, R"({"x":1,"y":70000})", "invalid value: integer `70000`, expected u16"},
        {outcome<Point>, R"({"x":1.0})", "invalid type: floating point `1.0`, expected i32"},
        {outcome<Point>, R"({"x":"22"})", "invalid type: string \"22\", expected i32"},
        {outcome<Point>, R"({"x":null})", "invalid type: null, expected i32"},
        {outcome<Point>, R"([1])", "invalid type: sequence, expected struct Point"},
        {outcome<Point>, R"({"x":1)", "unexpected end of the JSON text"},
        {outcome<Point>, R"({"x":1} x)", "trailing characters behind the JSON text"},
        {outcome<Strict>, R"({"name":"a"})", R"({"name":"a","flag":false})"},
        {outcome<WordOfCpp>, R"({"private":true})", R"({"private":true})"},
        {outcome<WordOfCpp>, R"({"private_":true})", "missing field `private`"},
        {outcome<Strict>, R"({"name":"a","on":true,"flag":true})", R"({"name":"a","on":true,"flag":true})"},
        {outcome<Strict>, R"({"name":"a","flag":null})", "invalid type: null, expected a boolean"},
        {outcome<Strict>, R"({"nme":"a"})", "unknown field `nme`, expected one of `name`, `on`, `flag`"},
        {outcome<Mode>, R"("file-editor")", R"("file-editor")"},
        {outcome<Mode>, R"("x")",
         "unknown variant `x`, expected one of `file-editor`, `terminal`, `welcome`"},
        {outcome<Mode>, "5", "invalid type: integer `5`, expected string or map"},
        {outcome<Shape>, R"({"name":"b","kind":"strict"})", R"({"kind":"strict","name":"b","flag":false})"},
        {outcome<Shape>, R"({"kind":"x"})", "unknown variant `x`, expected `point` or `strict`"},
        {outcome<Shape>, R"({"x":1})", "missing field `kind`"},
        {outcome<Shape>, "true", "invalid type: boolean `true`, expected internally tagged enum Shape"},
        {outcome<std::vector<std::uint8_t>>, "[1,256]", "invalid value: integer `256`, expected u8"},
        {outcome<json::Length>, R"("16")", "invalid type: string \"16\", expected usize"},
        {outcome<std::map<std::string, double>>, R"({"b":1,"a":2.5})", R"({"a":2.5,"b":1.0})"},
        {outcome<SecureString>, R"("caf\u00e9 \ud83d\ude00\n")", "\"café 😀\\n\""},
    };

    for (const auto& [read, text, expected] : cases)
        EXPECT_EQ(read(text), expected) << text;
}

TEST(Json, FreeValuesKeepOrderAndNumbers) {
    std::string_view text =
        R"({"b":[18446744073709551615,-9223372036854775808,1.5,0.0],"a":{"z":"\u0001\"","y":null}})";
    auto value = json::parse(text);
    ASSERT_TRUE(value) << value.error();
    // The text must return byte for byte: members in their given order, the largest unsigned and
    // the smallest signed 64-bit integer exact, and 0.0 still with its fraction.
    EXPECT_EQ(json::write(*value), text);
    // Sorting reaches nested objects too, as z and y change places inside a, while the array keeps
    // its order.
    value->sort();
    EXPECT_EQ(json::write(*value),
              R"({"a":{"y":null,"z":"\u0001\""},"b":[18446744073709551615,-9223372036854775808,1.5,0.0]})");
    // A repeated key keeps its first place but takes the last value, unless the caller asks for
    // Doubled::refused.
    EXPECT_EQ(json::write(*json::parse(R"({"a":1,"b":2,"a":3})")), R"({"a":3,"b":2})");
    EXPECT_FALSE(json::parse(R"({"a":1,"a":3})", json::Doubled::refused));
}

TEST(Json, RefusesWhatIsNoJson) {
    for (std::string_view text :
         {"",      " ",    "nul",        "01",        "1.",      "-",           "+1",     "1e",
          "[1,]",  "[,1]", "{\"a\":1,}", "{a:1}",     "\"\\x\"", "\"\\ud800\"", "\"\n\"", "\"\xff\"",
          "\"abc", "\"\\", "[1 2]",      "{\"a\" 1}", "1e999",   "\"\\u12\""})
        EXPECT_FALSE(json::parse(text)) << text;
    // A parser that called itself for each bracket could exhaust the stack before it noticed that
    // nothing is closed.
    EXPECT_FALSE(json::parse(std::string(100'000, '[')));
}

TEST(Json, EscapesWhateverStandsInALongText) {
    for (const char* special : {"\"", "\\", "\n", "\x1f", "\x7f", "ü"})
        for (std::size_t place = 0; place <= 17; ++place) {
            const std::string text = std::string(place, '!') + special + std::string(9, '~');
            EXPECT_EQ(json::read<std::string>(json::to_text(text)), text) << place;
        }
}

TEST(Json, FindsWhateverIsWrongInALongTextThatItReadsOrPassesOver) {
    // The quote is wrong here because it ends the string early and leaves the tildes behind it.
    for (const std::string wrong : {"\n", "\xff", "\\x", "\""})
        for (std::size_t place = 0; place <= 17; ++place) {
            const std::string text = '"' + std::string(place, '!') + wrong + std::string(9, '~') + '"';
            EXPECT_FALSE(json::read<std::string>(text)) << text;
            // A skipped member is checked as strictly as one that is stored.
            EXPECT_FALSE(json::read<Point>(R"({"x":1,"unknown":)" + text + "}")) << text;
        }
    EXPECT_TRUE(json::read<Point>(R"({"unknown":["","a long and plain text","a long text, \"ü\""],"x":1})"));
}

TEST(Json, BrokenBytesBecomeReplacementCharacters) {
    // The byte ff gives one replacement, and the cut-off sequence e2 82 gives one for both its
    // bytes.
    EXPECT_EQ(json::to_text(std::string("a\xff\xe2\x82")), "\"a\uFFFD\uFFFD\"");
}

TEST(Json, ThePrettyFormIndentsAllButTextsAndWhatIsEmpty) {
    // Brackets, commas and colons inside strings must not cause line breaks. The key ends in an
    // escaped backslash, so the quote behind it does close the string, while the one after x
    // doesn't.
    EXPECT_EQ(json::indented(R"({"a":[1,{}],"b\\":"x\",{:","c":[]})"), R"({
  "a": [
    1,
    {}
  ],
  "b\\": "x\",{:",
  "c": []
})");
}

TEST(Json, RefusesATreeThatTakesManyTimesTheMemoryOfItsText) {
    std::string text = "[0";
    // Each value costs two characters here but a whole tree node in memory, so the count of values
    // has to be bounded apart from the text's length.
    for (int i = 0; i < 5'000'000; ++i)
        text += ",0";
    EXPECT_EQ(json::parse(text + "]").error(), "too many values");
}

// A reader that looks through all members for each new one needs hours for these.
TEST(Json, ReadsAnObjectOfVeryManyMembers) {
    constexpr std::size_t count = 300'000;
    // The object stays open after a trailing comma, so each check below can add its own last
    // members.
    std::string text = "{";
    for (std::size_t i = 0; i < count; ++i)
        text += "\"" + std::to_string(i) + "\":0,";
    const auto value = json::parse(text + R"("3":1,"70":2})").value();
    ASSERT_EQ(value.object()->size(), count);
    EXPECT_EQ(value.object()->begin()[3], json::Member("3", 1));
    EXPECT_EQ(value.object()->begin()[70], json::Member("70", 2));
    // The cut leaves the members 0 to 49, and the added 49 then repeats the last of them.
    EXPECT_FALSE(json::parse(text.substr(0, text.find("\"50\"")) + R"("49":1})", json::Doubled::refused));
}
