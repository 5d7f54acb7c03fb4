#include "agents/policy/policy.h"
#include "agents/policy/share_checks.h"
#include "agents/policy/visible_text.h"
#include "agents/runtime/notices.h"

#include <gtest/gtest.h>

namespace velith::agents {
namespace {

using enum CommandLevel;
using Files = FileAccess;
using Kind = AgentAction::Kind;

HostShare share(CommandLevel commands, Files files, bool as_root = false,
                std::vector<std::string> rules = {}) {
    return {{commands}, {files}, {std::move(rules)}, {as_root}};
}

std::string told(const Decision& decision) {
    if (const auto* asks = std::get_if<Ask>(&decision))
        return "ask" + (asks->rule ? ": " + *asks->rule : "") + (asks->reason ? " for files" : "");
    return std::holds_alternative<Allow>(decision) ? "allow" : std::get<Refuse>(decision).text;
}

TEST(Rules, HaveOneNormalForm) {
    const std::string syntax = "A rule cannot contain shell syntax such as ; & | < > $ ( ) !, a backslash, "
                               "or characters that do not show.";
    const std::pair<std::string, std::string> cases[] = {
        {"  git \t status  ", "git status"},
        {"git *", "git *"},
        {" ", "A rule names a command."},
        {" * ", "A rule names a command; to allow every command, give the server full access."},
        {"git * log", "Only the last word of a rule can be *, meaning any arguments."},
        {"rm 'a b'", "rm 'a b'"},
        {"rm 'a  b'", "A rule with quotes has only single blanks; otherwise it would allow another command."},
        {"git st*", "* stands alone as the last word of a rule, meaning any arguments."},
        {"ls; rm x", syntax},
        {"l\u200Bs", syntax},
        {"ls\n", syntax},
    };
    for (const auto& [rule, expected] : cases) {
        const auto normal = normalize_rule(rule);
        EXPECT_EQ(normal ? *normal : normal.error(), expected) << rule;
    }
}

TEST(Rules, AllowOnlyTheCommandsThatTheyName) {
    const std::vector<std::string> rules{
        "git status",       "docker ps *",           "cat *", "*", "", "a * b", "x;y", "ps *", "rm \"a b\"",
        "sudo systemctl *", "systemctl status -H db"};
    const std::tuple<Files, std::string, std::string> cases[] = {
        {Files::none, "git  status", "allow"},
        {Files::none, "git status -s", "ask: git status -s"},
        {Files::none, "Git\tstatus", "ask: Git status"},
        {Files::none, "git", "ask: git"},
        {Files::none, "docker ps", "allow"},
        {Files::none, "docker ps -a -q", "allow"},
        {Files::none, "docker psx", "ask: docker psx"},
        {Files::none, "docker", "ask: docker"},
        {Files::none, "a * b", "ask"},
        {Files::none, "x;y", "ask"},
        {Files::none, "cat notes", "ask for files"},
        {Files::none, "/usr/bin/head -n 5 f", "ask for files"},
        {Files::none, "ps", "allow"},
        {Files::none, "ps aux", "allow"},
        {Files::none, "/bin/ps -ef", "ask: /bin/ps -ef"},
        {Files::none, "ps eww", "ask for files"}, // shows the variables of other programs
        {Files::none, "ps aux e", "ask for files"},
        {Files::none, "/bin/ps eww", "ask for files"},
        {Files::read, "ps eww", "allow"},
        {Files::none, "sudo systemctl status --no-pager -n5 nginx", "allow"},
        {Files::none, "sudo systemctl status -lHdb", "ask: sudo systemctl status -lHdb"}, // another machine
        {Files::none, "sudo systemctl --ho=db", "ask: sudo systemctl --ho=db"},
        {Files::none, "sudo systemctl '-H' db", "ask: sudo systemctl '-H' db"},
        {Files::none, "systemctl status -H db", "allow"},
        {Files::none, "rm \"a b\"", "allow"},
        {Files::none, " rm  \"a b\"", "ask"},
        {Files::none, "rm \"a  b\"", "ask"}, // another file
        {Files::none, "rm \"a\tb\"", "ask"},
        {Files::none, "rm 'c  d'", "ask"},
        {Files::none, "rm 'c d'", "ask: rm 'c d'"},
        {Files::read, "cat notes", "allow"},
        {Files::read, "/usr/bin/head -n 5 f", "ask: /usr/bin/head -n 5 f"},
        {Files::read, "ls *.log", "ask"}, // as a rule it would be refused at the next save
        {Files::read, "rm *", "ask"},
    };
    for (const auto& [files, command, expected] : cases)
        EXPECT_EQ(told(decide(share(allowlist, files, false, rules), {Kind::command, command})), expected)
            << command;
    for (const std::string syntax : {"!", "$", "&", "(", ")", ";", "<", ">", "{", "|", "}", "\\", "`", "\n",
                                     "\r", "\x7F", "\u009F", "\u00A0", "\U000E0041"})
        EXPECT_EQ(told(decide(share(allowlist, Files::read, false, rules),
                              {Kind::command, "cat a" + syntax + "b"})),
                  "ask")
            << syntax;
}

TEST(Policy, DecidesByTheLevels) {
    const std::string no_files = "Files on this server are not shared with AI agents.";
    const std::string no_root = "Files on this server are not shared as root; leave as_root out to work as "
                                "the user velith signs in as.";
    const std::tuple<HostShare, AgentAction, std::string> cases[] = {
        {share(full, Files::none), {Kind::command, "cat a; b"}, "allow"},
        {share(ask, Files::read, false, {"id"}), {Kind::command, "id"}, "ask"},
        {share(full, Files::none), {Kind::terminal_input, "ls\r"}, "allow"},
        {share(allowlist, Files::read, false, {"ls"}), {Kind::terminal_input, "ls"}, "ask"},
        {share(allowlist, Files::none), {Kind::terminal_input, "\x03"}, "ask"},
        {share(ask, Files::none), {Kind::terminal_input, "\x03"}, "ask"},
        {share(ask, Files::none), {Kind::open_terminal}, "allow"},
        {share(full, Files::none, true), {Kind::read}, no_files},
        {share(ask, Files::read), {Kind::read}, "allow"},
        {share(full, Files::read_write), {Kind::read, "", true}, no_root},
        {share(ask, Files::read, true), {Kind::read, "", true}, "allow"},
        {share(full, Files::none), {Kind::write}, no_files},
        {share(full, Files::read),
         {Kind::write, "", true},
         "Files on this server are shared for reading only; writing is not allowed."},
        {share(full, Files::read_write), {Kind::write}, "allow"},
        {share(allowlist, Files::read_write), {Kind::write}, "ask"},
        {share(full, Files::read_write), {Kind::write, "", true}, no_root},
        {share(full, Files::read_write, true), {Kind::write, "", true}, "ask"},
    };
    for (const auto& [shared, action, expected] : cases)
        EXPECT_EQ(told(decide(shared, action)), expected) << json::to_text(shared) << int(action.kind);
}

TEST(Policy, CapsLowerAndNeverRaise) {
    const auto all = share(full, Files::read_write, true, {"id"}), least = share(ask, Files::none);
    EXPECT_EQ(capped(all, std::nullopt), all);
    EXPECT_EQ(capped(all, Limits{allowlist, Files::read, {true}}),
              share(allowlist, Files::read, true, {"id"}));
    EXPECT_EQ(capped(all, Limits{full, Files::read_write, {false}}),
              share(full, Files::read_write, false, {"id"}));
    EXPECT_EQ(capped(all, Limits{full, Files::none, {true}}), share(full, Files::none, false, {"id"}));
    EXPECT_EQ(capped(least, all.levels()), least);
}

TEST(ShareChecks, StoreTheNormalFormOrNameTheFault) {
    const auto host = [](std::vector<std::string> rules, std::string name = " web ",
                         std::string address = "h") {
        const auto checked =
            checked_share({full, Files::none, {std::move(rules)}, {true}, {name, address, 22}});
        return checked ? json::to_text(*checked) : checked.error();
    };
    EXPECT_EQ(
        host({"b  c", "a", " b c"}),
        R"({"commands":"full","files":"none","rules":["b c","a"],"filesAsRoot":false,"label":{"name":" web ","hostname":"h","port":22}})");
    EXPECT_EQ(host({}, " "), "A shared server needs its name and address.");
    EXPECT_EQ(host({}, "web", ""), "A shared server needs its name and address.");
    EXPECT_EQ(host({"id", " ls *.log ", ""}),
              R"("ls *.log": * stands alone as the last word of a rule, meaning any arguments.)");
    std::vector<std::string> many{"r0"};
    for (int i = 0; i < 200; ++i)
        many.push_back("r" + std::to_string(i));
    EXPECT_TRUE(host(many).starts_with("{"));
    many.push_back("more");
    EXPECT_EQ(host(many), "A server holds at most 200 rules.");
    EXPECT_EQ(checked_folder_grant({.rules = {many}, .label = {"f"}}).error(),
              "A folder holds at most 200 rules.");
    EXPECT_EQ(checked_folder_grant({}).error(), "A shared folder needs its name.");
    EXPECT_EQ(
        json::to_text(*checked_folder_grant(
            *json::read<FolderGrantInput>(R"({"filesAsRoot":true,"label":{"name":"f"}})"))),
        R"({"blocked":false,"commands":"ask","files":"none","rules":[],"filesAsRoot":false,"label":{"name":"f"}})");
}

TEST(VisibleForms, LetNothingHide) {
    const std::pair<std::string, std::string> in_both[] = {
        {"", ""},
        {"é 😀 a\u200Bb", "é 😀 a⟨U+200B⟩b"},
        {"\u202E\u00A0\U000E0041", "⟨U+202E⟩⟨U+00A0⟩⟨U+E0041⟩"},
        {"\u200B\u200B\u200B\u200B\u200Bx", "⟨U+200B ×5⟩x"},
        {"./backup\uFFFC.sh", "./backup⟨U+FFFC⟩.sh"}, // the web view draws nothing for it
        {"\u200B\u200C\u200D\u0085", "⟨4 invisible characters⟩"},
        {"e\u0301\u0301\u0301", "e\u0301\u0301\u0301"},
        {"e\u0301\u0903\u20DD\u0301x", "e⟨4 combining marks⟩x"},
        {"e\u0301\u0301\uFE0F\u034F\u0301", "e\u0301\u0301⟨U+FE0F⟩⟨U+034F⟩\u0301"},
        {"\v\u0080\u0081", "⟨U+000B⟩⟨U+0080⟩⟨U+0081⟩"},
        {"ls" + std::string(64, ' ') + "-l", "ls" + std::string(64, ' ') + "-l"},
        {"ls" + std::string(6000, ' ') + ";id", "ls⟨6000 blanks⟩;id"},
        {"⟨2 blanks⟩", "⟨U+27E8⟩2 blanks⟩"},                  // no marker
        {"ls \uFB37#;id", "ls ⟨U+FB37⟩#;id"},                 // no character, and a font may draw a blank
        {"say \uA78Ca;id\u02C8", "say ⟨U+A78C⟩a;id⟨U+02C8⟩"}, // no quotes
    };
    for (const auto& [text, expected] : in_both) {
        EXPECT_EQ(visible_text(text), expected);
        EXPECT_EQ(visible_input(text), expected);
    }
    const std::pair<std::string, std::string> texts[] = {
        {"a\n\n\tb \n", "a\n\n\tb \n"},  {"a\n \t\n\nb", "a\n⟨2 blank lines⟩\nb"},
        {"a\n\n", "a\n⟨2 blank lines⟩"}, {"x\r\ny\x1B[2K", "x⟨U+000D⟩\ny⟨U+001B⟩[2K"},
        {"\b\b\b\b", "⟨U+0008 ×4⟩"},     {"a" + std::string(9, '\t') + "b ^U⏎", "a⟨9 blanks⟩b ^U⏎"},
    };
    for (const auto& [text, expected] : texts)
        EXPECT_EQ(visible_text(text), expected);
    EXPECT_EQ(visible_input(std::string("ls\t\r\x1B[A\x03\x7F\n") + '\0'), "ls⇥⏎^[[A^C⌫^J^@");
    // These are no keys but the characters that stand for them.
    EXPECT_EQ(visible_input("rm ~ ^U^\x15 ^u HEAD^\r⏎⇥⌫"),
              "rm ~ ⟨U+005E⟩U⟨U+005E⟩^U ^u HEAD^⏎⟨U+23CE⟩⟨U+21E5⟩⟨U+232B⟩");
    EXPECT_EQ(visible_input("\u0080\u0080\u0080\u0080"), "⟨U+0080⟩⟨U+0080⟩⟨U+0080⟩⟨U+0080⟩");
}

TEST(VisibleForms, OfNamesAreOneShortLine) {
    EXPECT_EQ(shown_name(" \t\x01", "nobody"), "nobody");
    EXPECT_EQ(shown_name(" a\n\nb\u0090c ", ""), "a b c");
    EXPECT_EQ(shown_name("é" + std::string(59, 'x'), ""), "é" + std::string(59, 'x'));
    EXPECT_EQ(shown_name(std::string(61, 'x'), ""), std::string(59, 'x') + "…");
    EXPECT_EQ(shown_name(std::string(58, 'x') + " yy", ""), std::string(58, 'x') + "…");
}

} // namespace
} // namespace velith::agents
