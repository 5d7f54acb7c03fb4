/*
 * Declares the tools with which an agent opens, types into, reads and closes a terminal. Each tool
 * takes the runtime, the agent's identity and its own argument struct, whose members
 * Boost.Describe makes visible to generic code. Opening and sending give back a Call, reading and
 * closing an Outcome, and a failure is a text.
 */
#pragma once

#include "agents/tools/governed.h"

namespace velith::agents::tools {

struct ServerArgs {
    std::string server;
};
BOOST_DESCRIBE_STRUCT(ServerArgs, (), (server))

struct TerminalSendArgs {
    std::string terminal_id;
    std::optional<std::string> text;
    std::optional<std::string> key;
    json::Defaulted<bool> enter;
};
// A member left out of this list stays invisible to code that walks the described members, so a
// new field has to be added here too.
BOOST_DESCRIBE_STRUCT(TerminalSendArgs, (), (terminal_id, text, key, enter))

struct TerminalReadArgs {
    std::string terminal_id;
    std::optional<std::uint64_t> wait_ms;
    json::Defaulted<bool> screen;
};
BOOST_DESCRIBE_STRUCT(TerminalReadArgs, (), (terminal_id, wait_ms, screen))

struct TerminalArgs {
    std::string terminal_id;
};
BOOST_DESCRIBE_STRUCT(TerminalArgs, (), (terminal_id))

// The bytes to type: the text with Enter for each line break, then the key, then Enter.
Result<std::string, std::string> compose_input(const TerminalSendArgs& args);

Result<Call, std::string> open_terminal(AgentsRuntime& runtime, const AgentIdentity& agent, ServerArgs args);
Result<Call, std::string> terminal_send(AgentsRuntime& runtime, const AgentIdentity& agent,
                                        TerminalSendArgs args);
// The user isn't asked before these two run.
Result<Outcome, std::string> terminal_read(AgentsRuntime& runtime, const AgentIdentity& agent,
                                           TerminalReadArgs args);
Result<Outcome, std::string> close_terminal(AgentsRuntime& runtime, const AgentIdentity& agent,
                                            TerminalArgs args);

} // namespace velith::agents::tools
