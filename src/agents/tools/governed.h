#pragma once

#include "agents/tools/mandate.h"

namespace velith::agents::tools {

// The result of an action that was carried out. A command that exits with an error counts as carried out.
struct ActionReport {
    std::string text; // for the agent
    std::optional<std::uint32_t> exit_code = {};
    std::optional<std::string> message = {}; // for the log
};

// What a tool wants to do on a server, once its arguments are checked. It owns all that it needs.
struct Call {
    Target target;
    // Its text is the command, the input or the path. The same text is judged, shown to the user, logged and
    // carried out.
    AgentAction action;
    ActivityKind kind;
    std::optional<std::string> terminal_id = {};
    std::optional<std::string> typed_before = {}; // into that terminal, if something is left of it
    std::optional<std::string> preview = {};      // this and the next two are for a write
    std::optional<std::uint64_t> size = {};
    bool appends = false;
    std::function<Result<void, std::string>(const Mandate&)> check = {}; // before the user is asked
    std::function<Result<ActionReport, std::string>(const Mandate&)> body;
};

// Carries out a call: decides whether the agent may make it, asks the user if need be, checks the rights
// again, runs the body on a task of its own and logs it. Like `answer`, it returns after 45 s at most.
Outcome governed(AgentsRuntime& runtime, const AgentIdentity& agent, Call call);

// The outcome of a request, or after 45 s how far it has come.
Outcome answer(AgentsRuntime& runtime, const AgentIdentity& agent, const std::string& request_id);

} // namespace velith::agents::tools
