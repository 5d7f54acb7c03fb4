#pragma once

#include "agents/records/access.h"
#include "ssh/types/host_choice.h"

#include <chrono>

// What the windows hear of agents, and the questions that only the main window can answer.
namespace velith::agents {

inline constexpr char changed_event[] = "agents://changed";
inline constexpr char approval_requested_event[] = "agents://approval-requested";
inline constexpr char approval_resolved_event[] = "agents://approval-resolved";
// Carries the session id of a terminal that was an agent's and belongs to the user from now on.
inline constexpr char terminal_handed_over_event[] = "agents://terminal-handed-over";
inline constexpr char prepare_host_event[] = "agents://prepare-host";
inline constexpr char open_terminal_event[] = "agents://open-terminal";
inline constexpr char confirm_route_event[] = "agents://confirm-route";

struct AgentsChanged {};
BOOST_DESCRIBE_STRUCT(AgentsChanged, (), ())

struct ApprovalResolved {
    std::string id;
};
BOOST_DESCRIBE_STRUCT(ApprovalResolved, (), (id))

// Asks the main window which logins lead to a host (prepare_host_event), or whether agents may still use its
// route (confirm_route_event).
struct HostQuestion {
    std::string hostId;
    std::string agentName;
    Limits levels;
    std::string requestId;
};
BOOST_DESCRIBE_STRUCT(HostQuestion, (), (agentName, hostId, levels, requestId))

struct TerminalQuestion {
    std::string hostId;
    std::string agentName;
    Limits levels;
    std::string terminalId;
    std::string requestId;
};
BOOST_DESCRIBE_STRUCT(TerminalQuestion, (), (agentName, hostId, levels, requestId, terminalId))

using PreparedHost = ssh::ChosenLogins;

struct OpenedTerminal {
    std::string sessionId;
};
BOOST_DESCRIBE_STRUCT(OpenedTerminal, (), (sessionId))

// The main window checks that the teams on a route allow agents, and knows which logins the user has chosen.
// Its answer counts for so long.
inline constexpr std::chrono::minutes longest_word_of_window(5);

} // namespace velith::agents
