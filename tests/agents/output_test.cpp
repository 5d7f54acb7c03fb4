#include "agents/connection/exec_output.h"
#include "agents/terminal/tap.h"
#include "agents/terminal/terminal_codes.h"
#include "agents/terminal/typed_keys.h"
#include "agents/tools/terminal_tools.h"

#include <gtest/gtest.h>
#include <random>

namespace velith::agents {
namespace {

using namespace std::chrono_literals;

TEST(CommandOutput, LeavesOutTheMiddle) {
    const std::tuple<std::string, std::string, std::uint64_t> cases[] = {
        {"abéef", "abéef", 0}, // the letter lies across both halves
        {"abcdefg", "abc\n…\nefg", 1},
        {"abé0123456789éyz", "ab\uFFFD\n…\n\uFFFDyz", 12},
        {"\xFF", "\uFFFD", 0},
    };
    for (const auto& [printed, text, left_out] : cases)
        for (const std::size_t piece : {1, 4, 100}) {
            CappedOutput output(6);
            for (std::size_t at = 0; at < printed.size(); at += piece)
                output.push(as_bytes(printed.substr(at, piece)));
            EXPECT_EQ(output.finish().text, text);
            EXPECT_EQ(output.finish().left_out, left_out);
        }
    EXPECT_EQ((ExecOutput{{"a"}, {"b\n", 3}, 1, "KILL"}.render(5s)),
              "exit_code: 1\nstdout:\na\nstderr:\nb\n(3 bytes of stderr were left out in the middle)\n");
}

const std::pair<std::string, std::string> coded[] = {
    {"a\tb\né😀", "a\tb\né😀"},
    {"a\r\r\nb\rc\r", "a\nbc"},
    {"\x1B[1;31mred\x1B[0m", "red"},
    {"\x1B]0;title\ax\x1B]0;a\x1B\x07"
     "b\x1B\\y\x1BPq\x1B\\z",
     "xyz"},
    {"\x1B(Ba\x1B=b\x1B(éc\x1B\nd", "abcd"},
    {"a\b\x7F\u009Bb", "ab"},
    {"a\xFF\xC3(", "a\uFFFD\uFFFD("},
    {"\u0080\u009F\u00A0\x1B"
     "éa\x1B]é\x1B"
     "é\x1B\x1B\\b\ac",
     "\u00A0ac"},
    {"a\xE2\x82\x1B[0mb", "a\uFFFDb"},
    {"a\x1B[1;3", "a"},
    {"a\x1B]0;", "a"},
    {"a\xE2\x82", "a\uFFFD"},
};

TEST(TerminalCodes, AreStripped) {
    for (const auto& [output, plain] : coded)
        EXPECT_EQ(strip_terminal_codes(output), plain);
}

TEST(TypedKeys, StayWhileTheyCanStillRun) {
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"rm a", "\x7F", "\x03", "ls\rtop"}, "top"},
        {{"rm a", "\x7F", "\x03", "\x04"}, "rm a⌫^C^D"},
        {{"rm cache \\\r-v \\\r-v \\\r-v \\\r", "\x0C"},
         "rm cache \\⏎-v \\⏎-v \\⏎-v \\⏎⟨U+000C⟩"},     // it goes on
        {{"a\r", "b\r", "c\r", "\x16\r", "d"}, "^V⏎d"}, // an Enter that is typed into the line
        {{"ls\r", "for i in 1\rdo\r", ":\r"}, "for i in 1⏎do⏎:⏎"},
        {{"for i in 1\rdo\r", ":\r", "done\r"}, ""},
        {{"rm 'a\r", "b"}, "rm 'a⏎b"},
        {{"cat <<E |\r", "a\r"}, "cat <<E |⏎a⏎"},
        {{"for i in 1; do :; done; grep for x\r"}, ""},
        {{"rm \\\r", "a\r"}, ""},
        {{"\x1B[200~a\r", "b\r", "c\r", "d\r"}, "^[[200~a⏎b⏎c⏎d⏎"},
        {{"\x1B[200~a\r", "b\r", "\x1B[201~\r", "c\r"}, ""},
        {{"é", std::string(TypedKeys::most - 1, 'x')},
         "⟨earlier keys left out⟩" + std::string(TypedKeys::most - 1, 'x')},
        {{std::string(TypedKeys::most + 1, 'x'), "\r", "a\r", "b\r"}, ""},
    };
    for (const auto& [typed, shown] : cases) {
        TypedKeys keys;
        for (const auto& one : typed)
            keys.add(one);
        EXPECT_EQ(keys.shown(), shown);
    }
}

TEST(Tap, GivesTheSameTextWhereverReadsMeet) {
    for (const auto& [output, plain] : coded) {
        Tap tap;
        std::string read;
        for (const char c : output) {
            tap.feed(as_bytes({&c, 1}));
            read += tap.read(false, 0ms).output;
        }
        tap.close();
        EXPECT_EQ(read + tap.read(false, 1h).output, plain);
    }
}

TEST(Tap, WaitsForNewsAndNotForEver) {
    Tap tap;
    tap.feed(as_bytes("\x1B[3")); // no news yet
    std::jthread host([&] { tap.feed(as_bytes("1mred")); });
    EXPECT_EQ(tap.read(false, 1h).output, "red");

    tap.feed(as_bytes("\x1B]0;" + std::string(4096, 't')));
    EXPECT_EQ(tap.read(false, 1h).output, "");
    tap.feed(as_bytes("next"));
    EXPECT_EQ(tap.read(false, 1h).output, "next");
}

TEST(Tap, KeepsTheNewestOutputAndCountsTheRest) {
    Tap tap;
    for (const std::size_t thousands : {300, 900}) {
        for (std::size_t i = 0; i < thousands; ++i)
            tap.feed(as_bytes(std::string(1000, i + 1 == thousands ? 'z' : 'x')));
        const auto read = tap.read(false, 0ms);
        EXPECT_TRUE(read.output == std::string(261'144, 'x') + std::string(1000, 'z'));
        EXPECT_EQ(read.dropped, thousands * 1000 - 262'144);
    }
    EXPECT_EQ(tap.read(false, 0ms).dropped, 0u);
}

TEST(Tap, FollowsTheScreen) {
    Tap tap;
    tap.resize(6, 3);
    tap.feed(as_bytes("gone\r\n日本 é\r\n\x1B[3Cx  "));
    tap.feed(as_bytes("\r\nabcdef"));
    EXPECT_EQ(
        json::to_text(tap.read(true, 0ms)),
        R"({"output":"gone\n日本 é\nx  \nabcdef","dropped":0,"screen":"日本 é\n   x\nabcdef","cursorRow":2,"cursorCol":5,"alternateScreen":false,"closed":false})");
    tap.resize(0, 0);
    tap.feed(as_bytes("\x1B[?1049h\x1B[999;999H"));
    EXPECT_EQ(
        json::to_text(tap.read(false, 0ms)),
        R"({"output":"","dropped":0,"cursorRow":23,"cursorCol":79,"alternateScreen":true,"closed":false})");
}

// The host chooses what is fed.
TEST(Tap, TakesAnyOutputAtAnySize) {
    std::mt19937 random(1);
    Tap tap;
    for (int step = 0; step < 30'000; ++step) {
        const auto number = [&] { return random() % 4 ? random() % 50 : random(); };
        if (step % 50 == 0)
            tap.resize(random() % 40, random() % 30);
        tap.feed(as_bytes(fmt::format("\x1B[{}{};{}{:c}日{:c}", random() % 5 ? "" : "?", number(), number(),
                                      char('@' + random() % 63), char(random()))));
        if (step % 100 == 0)
            ASSERT_LT(tap.read(true, 0ms).cursorRow, 30);
    }
}

TEST(TerminalInput, IsTextThenKeyThenEnter) {
    const std::pair<tools::TerminalSendArgs, std::string> cases[] = {
        {{.text = "a\r\nb\n\nc\r"}, "a\rb\r\rc\r"},
        {{.text = "ls\n", .key = "up", .enter = {true}}, "ls\r\x1B[A\r"},
        {{.key = "Up"}, R"(Unknown key "Up".)"},
        {{.text = ""}, "Nothing to send: give text, a key or enter."},
        {{.text = std::string(65'535, 'x'), .key = "ctrl_d"}, std::string(65'535, 'x') + "\x04"},
        {{.text = std::string(65'536, 'x'), .enter = {true}}, "The input is too long."},
    };
    for (const auto& [args, expected] : cases) {
        const auto bytes = tools::compose_input(args);
        EXPECT_EQ(bytes ? *bytes : bytes.error(), expected);
    }
}

} // namespace
} // namespace velith::agents
