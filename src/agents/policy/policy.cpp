#include "agents/policy/policy.h"

#include "utils/character_kinds.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace velith::agents {

namespace {

using Words = std::vector<std::string_view>;

constexpr std::pair<char32_t, char32_t> invisible_ranges[] = {
    {0x000B, 0x000C},   {0x0085, 0x0085},   {0x00A0, 0x00A0},   {0x00AD, 0x00AD},   {0x034F, 0x034F},
    {0x061C, 0x061C},   {0x115F, 0x1160},   {0x1680, 0x1680},   {0x17B4, 0x17B5},   {0x180B, 0x180F},
    {0x2000, 0x200F},   {0x2028, 0x202F},   {0x205F, 0x206F},   {0x2800, 0x2800},   {0x3000, 0x3000},
    {0x3164, 0x3164},   {0xFE00, 0xFE0F},   {0xFEFF, 0xFEFF},   {0xFFA0, 0xFFA0},   {0xFFF0, 0xFFFC},
    {0x13430, 0x1343F}, {0x16FE4, 0x16FE4}, {0x1BCA0, 0x1BCA3}, {0x1D159, 0x1D159}, {0x1D173, 0x1D17A},
    {0xE0000, 0xE0FFF},
};

// With a rule for one of these an agent could read files that aren't shared.
constexpr std::string_view file_readers[] = {"ls", "du", "wc", "cat", "head", "tail"};

std::string joined(const Words& words) {
    return fmt::format("{}", fmt::join(words, " "));
}

// Some arguments of "ps" show the variables of other programs, and with them their passwords.
bool lists_processes(const Words& arguments) {
    return arguments.empty() || arguments == Words{"aux"} || arguments == Words{"-ef"};
}

std::string_view program_of(std::string_view word) {
    return word.substr(word.rfind('/') + 1);
}

bool reads_files(const Words& command) {
    if (command.empty())
        return false;
    const auto program = program_of(command[0]);
    return std::ranges::count(file_readers, program) > 0 ||
           (program == "ps" && !lists_processes({command.begin() + 1, command.end()}));
}

// Whether the command is another one when its words are joined by single blanks: within quotes, all blanks
// count.
bool is_changed_by_joining(std::string_view command, const Words& words) {
    return command.find_first_of("'\"") != command.npos && command != joined(words);
}

// Whether an argument could be "--host" or "--machine", which let systemctl work on other machines. Both can
// be shortened ("--ho"), stand among other letters ("-lH"), or be put together by the shell from quotes or a
// file's name.
bool may_lead_elsewhere(std::string_view argument) {
    constexpr std::string_view made_by_the_shell = "'\"?*[";
    if (!argument.starts_with('-'))
        return made_by_the_shell.contains(argument[0]);
    const bool names_machine = argument.starts_with("--") ? argument.find_first_of("hm", 2) == 2
                                                          : argument.find_first_of("HM") != argument.npos;
    return names_machine || argument.find_first_of(made_by_the_shell) != argument.npos;
}

bool matches(std::string_view rule, Words command) {
    auto words = text::split_words(rule);
    if (!words.empty() && words.back() == "*") {
        words.pop_back();
        const bool is_systemctl =
            std::ranges::any_of(words, [](auto word) { return program_of(word) == "systemctl"; });
        if (is_systemctl && std::ranges::any_of(command, may_lead_elsewhere))
            return false;
        command.resize(std::min(command.size(), words.size()));
    }
    return !words.empty() && !has_shell_syntax(rule) && std::ranges::count(words, "*") == 0 &&
           words == command;
}

Decision decide_by_rules(const HostShare& share, std::string_view command) {
    const auto words = text::split_words(command);
    if (share.files == FileAccess::none && reads_files(words))
        return Ask{.reason = AskReason::files_not_shared};
    if (words.empty() || has_shell_syntax(command) || is_changed_by_joining(command, words))
        return Ask();
    if (std::ranges::any_of(share.rules.value, [&](const auto& rule) { return matches(rule, words); }))
        return Allow();
    // No rule is offered for a command with a star. As a rule's last word the star would allow any arguments,
    // more than the user has read, and anywhere else the rule would be refused.
    return command.contains('*') ? Ask() : Ask{.rule = joined(words)};
}

Decision decide_on_files(const HostShare& share, bool writes, bool as_root) {
    if (share.files == FileAccess::none)
        return Refuse{"Files on this server are not shared with AI agents."};
    if (writes && share.files == FileAccess::read)
        return Refuse{"Files on this server are shared for reading only; writing is not allowed."};
    if (as_root && !share.filesAsRoot)
        return Refuse{"Files on this server are not shared as root; leave as_root out to work as the user "
                      "velith signs in as."};
    if (writes && (as_root || share.commands != CommandLevel::full))
        return Ask();
    return Allow();
}

} // namespace

bool is_invisible(char32_t character) {
    const auto* range =
        std::ranges::find_if(invisible_ranges, [&](const auto& one) { return character <= one.second; });
    return (range != std::end(invisible_ranges) && character >= range->first) ||
           !text::is_assigned(character);
}

bool has_shell_syntax(std::string_view text) {
    constexpr std::u32string_view syntax = U"!$&();<>{|}\\`";
    while (!text.empty()) {
        const auto character = text::take(text);
        if (syntax.contains(character) || (text::is_control(character) && character != '\t') ||
            is_invisible(character))
            return true;
    }
    return false;
}

Result<std::string, std::string> normalize_rule(std::string_view rule) {
    if (has_shell_syntax(rule))
        return Fail("A rule cannot contain shell syntax such as ; & | < > $ ( ) !, a backslash, or "
                    "characters that do not show.");
    const auto words = text::split_words(rule);
    if (words.empty())
        return Fail("A rule names a command.");
    if (words == Words{"*"})
        return Fail("A rule names a command; to allow every command, give the server full access.");
    if (std::count(words.begin(), words.end() - 1, "*") > 0)
        return Fail("Only the last word of a rule can be *, meaning any arguments.");
    if (std::ranges::any_of(words, [](auto word) { return word != "*" && word.contains('*'); }))
        return Fail("* stands alone as the last word of a rule, meaning any arguments.");
    if (is_changed_by_joining(text::trim(rule), words))
        return Fail("A rule with quotes has only single blanks; otherwise it would allow another command.");
    return joined(words);
}

HostShare capped(HostShare share, const std::optional<Limits>& limits) {
    if (limits) {
        share.commands = std::min(share.commands.value, limits->commands);
        share.files = std::min(share.files.value, limits->files);
        share.filesAsRoot = share.levels().allows_root() && limits->filesAsRoot;
    }
    return share;
}

bool is_lower(const Limits& now, const Limits& then) {
    return now.commands < then.commands || now.files < then.files ||
           (then.allows_root() && !now.allows_root());
}

bool takes_away(const HostShare& then, const HostShare& now) {
    const auto stays = [&](const std::string& rule) { return std::ranges::count(now.rules.value, rule) > 0; };
    return is_lower(now.levels(), then.levels()) ||
           (now.commands != CommandLevel::full && !std::ranges::all_of(then.rules.value, stays));
}

Decision decide(const HostShare& share, const AgentAction& action) {
    using enum AgentAction::Kind;
    if (action.kind == read || action.kind == write)
        return decide_on_files(share, action.kind == write, action.as_root);
    if (action.kind == open_terminal || share.commands == CommandLevel::full)
        return Allow();
    if (share.commands == CommandLevel::ask)
        return Ask();
    if (action.kind == command)
        return decide_by_rules(share, action.text);
    return Ask(); // also Ctrl-C: it starts nothing, but can end the prompt at which the user types a password
}

} // namespace velith::agents
