#pragma once

#include "agents/records/access.h"
#include "agents/records/approval.h"

// What a share lets an agent do at once, after a question, or not at all.
namespace velith::agents {

// Characters that show as nothing, and white space other than tab, line feed, carriage return and space.
bool is_invisible(char32_t character);
// Whether a shell could make more of the text than a command and its words.
bool has_shell_syntax(std::string_view text);

// A rule is the words of a command; a last word "*" stands for any arguments. Gives the rule with single
// spaces between its words.
Result<std::string, std::string> normalize_rule(std::string_view rule);

HostShare capped(HostShare share, const std::optional<Limits>& limits);

bool is_lower(const Limits& now, const Limits& then);
// Whether `now` has lower levels or lacks a rule.
bool takes_away(const HostShare& then, const HostShare& now);

struct AgentAction {
    enum class Kind : std::uint8_t { command, terminal_input, read, write, open_terminal };

    Kind kind;
    std::string text = {}; // the command, the bytes for the terminal, or the path
    bool as_root = false;
};

struct Allow {
    bool operator==(const Allow&) const = default;
};

struct Ask {
    std::optional<std::string> rule; // a rule that would allow the command
    std::optional<AskReason> reason;

    bool operator==(const Ask&) const = default;
};

struct Refuse {
    std::string text;

    bool operator==(const Refuse&) const = default;
};

using Decision = std::variant<Allow, Ask, Refuse>;

// Takes the effective share, which is lowered to its team's caps.
Decision decide(const HostShare& share, const AgentAction& action);

} // namespace velith::agents
