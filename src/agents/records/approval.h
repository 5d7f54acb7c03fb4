#pragma once

#include "agents/records/access.h"
#include "agents/records/activity.h"

namespace velith::agents {

enum class ApprovalKind : std::uint8_t { command, terminal_input, write_file, sudo_password };
enum class ApprovalAnswer : std::uint8_t { once, always, deny };
// Why the user is asked about something that the server's share lets the agent do without a question.
enum class AskReason : std::uint8_t { files_not_shared };

// A question to the user. In texts from the agent, nothing is invisible: see visible_text.h.
struct ApprovalRequest {
    std::string id;
    std::string agentId;
    std::string agentName;
    std::string hostId;
    std::string hostName;
    json::Omitted<ServerAddress> address;  // where the action goes, even if the host was edited meanwhile
    json::Omitted<std::string> terminalId; // the terminal that the input is for
    ApprovalKind kind = ApprovalKind::command;
    std::string detail;                     // the command, the input or the path
    json::Omitted<std::string> typedBefore; // into the same terminal: the last keys
    json::Omitted<bool> asRoot;
    // These three are for sudo's password: what it is for, whose it is, and whether the last one was refused.
    json::Omitted<ActivityKind> action;
    json::Omitted<std::string> username;
    json::Omitted<bool> wrongPassword;
    // These three are for a write.
    json::Omitted<std::string> preview;
    json::Omitted<std::uint64_t> size;
    json::Omitted<bool> append;      // the write adds to the file; otherwise it replaces the content
    json::Omitted<std::string> rule; // the rule that the answer "always" adds to the share
    json::Omitted<AskReason> reason;
    std::int64_t createdAt = 0;
    std::int64_t expiresAt = 0;
};
BOOST_DESCRIBE_STRUCT(ApprovalRequest, (),
                      (id, agentId, agentName, hostId, hostName, address, terminalId, kind, detail,
                       typedBefore, asRoot, action, username, wrongPassword, preview, size, append, rule,
                       reason, createdAt, expiresAt))

} // namespace velith::agents

namespace velith {

template <>
inline constexpr auto json::words<agents::ApprovalKind> = std::to_array<json::Word<agents::ApprovalKind>>({
    {agents::ApprovalKind::command, "command"},
    {agents::ApprovalKind::terminal_input, "terminalInput"},
    {agents::ApprovalKind::write_file, "writeFile"},
    {agents::ApprovalKind::sudo_password, "sudoPassword"},
});

template <>
inline constexpr auto json::words<agents::ApprovalAnswer> =
    std::to_array<json::Word<agents::ApprovalAnswer>>({
        {agents::ApprovalAnswer::once, "once"},
        {agents::ApprovalAnswer::always, "always"},
        {agents::ApprovalAnswer::deny, "deny"},
    });

template <>
inline constexpr auto json::words<agents::AskReason> = std::to_array<json::Word<agents::AskReason>>({
    {agents::AskReason::files_not_shared, "filesNotShared"},
});

} // namespace velith
