#include "agents/policy/visible_text.h"

#include "agents/policy/policy.h"
#include "utils/character_kinds.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace velith::agents {

namespace {

// From this length on, a run of invisible characters or combining marks is counted instead of spelled out.
constexpr std::size_t long_run = 4;
// Blanks beyond this width, about one line of the question, are counted instead of shown: they would push the
// rest of a command out of sight.
constexpr std::size_t most_blank_columns = 64;

// Letters that the terminal's font draws like an apostrophe. What seems to be in quotes would be run.
constexpr std::u32string_view like_quotes = U"\u02C8\uA78C";

std::string marker(char32_t character) {
    return fmt::format("⟨U+{:04X}⟩", static_cast<std::uint32_t>(character));
}

// Hands each run of the chosen characters to `write_run`, and every other character to `write_other`.
std::string rewrite(std::string_view text, auto is_chosen, auto write_run, auto write_other) {
    std::string out;
    std::u32string run;
    while (!text.empty()) {
        const auto character = text::take(text);
        if (is_chosen(character)) {
            run += character;
        } else {
            write_run(out, std::exchange(run, {}));
            write_other(out, character);
        }
    }
    write_run(out, run);
    return out;
}

// Whether the character behind a caret makes the two look like a key, as in "^U" for Ctrl-U.
bool makes_caret_form(std::string_view rest) {
    const auto next = text::take(rest);
    return (next >= '@' && next <= '_') || (next < 0x20 && next != '\t' && next != '\r');
}

// Spells out characters that the agent has written to look like a marker, a key or a quote: "rm -rf ~ ^U"
// would look as if Ctrl-U deleted the command again.
std::string without_imitations(std::string_view text, std::u32string_view symbols) {
    std::string out;
    while (!text.empty()) {
        const auto character = text::take(text);
        const bool is_caret = character == '^' && symbols.contains('^') && makes_caret_form(text);
        if (is_caret || (character != '^' && symbols.contains(character)) || like_quotes.contains(character))
            out += marker(character);
        else
            text::append(out, character);
    }
    return out;
}

std::string count_blanks(std::string_view text) {
    const auto is_blank = [](char32_t character) { return character == ' ' || character == '\t'; };
    const auto flush = [](std::string& out, const std::u32string& run) {
        const std::size_t columns = run.size() + 7 * std::ranges::count(run, '\t');
        if (columns > most_blank_columns)
            out += fmt::format("⟨{} blanks⟩", run.size());
        else
            for (const auto blank : run)
                text::append(out, blank);
    };
    return rewrite(text, is_blank, flush, text::append);
}

std::string count_stacked_marks(std::string_view text) {
    const auto piles_up = [](char32_t character) {
        return text::is_combining_mark(character) && !is_invisible(character);
    };
    const auto flush = [](std::string& out, const std::u32string& pile) {
        if (pile.size() >= long_run)
            out += fmt::format("⟨{} combining marks⟩", pile.size());
        else
            for (const auto mark : pile)
                text::append(out, mark);
    };
    return rewrite(text, piles_up, flush, text::append);
}

void spell_run(std::string& out, const std::u32string& run) {
    if (run.size() < long_run)
        for (const auto character : run)
            out += marker(character);
    else if (run.find_first_not_of(run[0]) == run.npos)
        out += fmt::format("⟨U+{:04X} ×{}⟩", static_cast<std::uint32_t>(run[0]), run.size());
    else
        out += fmt::format("⟨{} invisible characters⟩", run.size());
}

void write_key(std::string& out, char32_t character) {
    if (character == '\t')
        out += "⇥";
    else if (character == '\r')
        out += "⏎";
    else if (character == 0x7F)
        out += "⌫";
    else if (character < 0x20)
        out += {'^', static_cast<char>(character + 64)};
    else if (text::is_control(character))
        out += marker(character);
    else
        text::append(out, character);
}

void push_blank_lines(std::vector<std::string>& lines, std::size_t count) {
    if (count > 0)
        lines.push_back(count == 1 ? "" : fmt::format("⟨{} blank lines⟩", count));
}

} // namespace

std::string visible_text(std::string_view text) {
    const auto is_spelled = [](char32_t character) {
        return is_invisible(character) || (text::is_control(character) && character != '\t');
    };
    const auto counted = count_stacked_marks(without_imitations(text, U"⟨"));
    std::vector<std::string> lines;
    std::size_t blank = 0;
    for (const auto line : text::split(counted, '\n')) {
        if (line.find_first_not_of(" \t") == line.npos) {
            ++blank;
            continue;
        }
        push_blank_lines(lines, std::exchange(blank, 0));
        lines.push_back(count_blanks(rewrite(line, is_spelled, spell_run, text::append)));
    }
    push_blank_lines(lines, blank);
    return fmt::format("{}", fmt::join(lines, "\n"));
}

std::string visible_input(std::string_view text) {
    const auto counted = count_stacked_marks(without_imitations(text, U"⟨⏎⇥⌫^"));
    return count_blanks(rewrite(counted, is_invisible, spell_run, write_key));
}

} // namespace velith::agents
