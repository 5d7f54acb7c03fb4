#pragma once

#include "utils/json.h"

#include <boost/describe/class.hpp>

namespace velith::agents {

enum class ActivityKind : std::uint8_t {
    command,
    list_directory,
    read_file,
    write_file,
    terminal_open,
    terminal_input,
    terminal_close,
};

enum class ActivityOutcome : std::uint8_t {
    allowed,  // the host's share allows it without a question
    approved, // by the user
    denied,   // the user was asked and didn't say yes
    refused,  // the agent had no right to it, or lost the right while it waited
    failed,
};

// For flags that are written only when they are set.
inline json::Omitted<bool> if_true(bool flag) {
    return flag ? std::optional(true) : std::nullopt;
}

// One action of an agent.
struct ActivityEntry {
    std::int64_t at = 0;
    std::string agentId;
    std::string agentName;
    std::string hostId;
    std::string hostName;
    ActivityKind kind = ActivityKind::command;
    std::string detail;
    json::Omitted<bool> truncated; // whether the detail was cut
    json::Omitted<std::string> terminalId;
    json::Omitted<bool> asRoot;
    ActivityOutcome outcome = ActivityOutcome::allowed;
    json::Omitted<bool> asked;      // whether the user was asked about it, or for sudo's password
    json::Omitted<bool> unanswered; // whether the user was asked, but said neither yes nor no
    json::Omitted<std::int64_t> exitCode;
    json::Omitted<std::string> message;
    json::Omitted<std::int64_t> count; // how many similar refusals there were; this is the last one
};
BOOST_DESCRIBE_STRUCT(ActivityEntry, (),
                      (at, agentId, agentName, hostId, hostName, kind, detail, truncated, terminalId, asRoot,
                       outcome, asked, unanswered, exitCode, message, count))

} // namespace velith::agents

namespace velith {

template <>
inline constexpr auto json::words<agents::ActivityKind> = std::to_array<json::Word<agents::ActivityKind>>({
    {agents::ActivityKind::command, "command"},
    {agents::ActivityKind::list_directory, "listDirectory"},
    {agents::ActivityKind::read_file, "readFile"},
    {agents::ActivityKind::write_file, "writeFile"},
    {agents::ActivityKind::terminal_open, "terminalOpen"},
    {agents::ActivityKind::terminal_input, "terminalInput"},
    {agents::ActivityKind::terminal_close, "terminalClose"},
});

template <>
inline constexpr auto json::words<agents::ActivityOutcome> =
    std::to_array<json::Word<agents::ActivityOutcome>>({
        {agents::ActivityOutcome::allowed, "allowed"},
        {agents::ActivityOutcome::approved, "approved"},
        {agents::ActivityOutcome::denied, "denied"},
        {agents::ActivityOutcome::refused, "refused"},
        {agents::ActivityOutcome::failed, "failed"},
    });

} // namespace velith
