#pragma once

#include "agents/runtime/runtime.h"

namespace velith::agents::tools {

// The shared server that a call acts on.
struct Target {
    std::string id;
    std::string name;
    HostShare share; // lowered to its team's caps
    // Nothing when the server's record is gone or its route is incomplete.
    std::optional<ssh::Destination> destination;

    // False once the server's records mean another machine, or another account there.
    bool still_leads_there(const shell::App& app) const;
};

// Finds a server by its id, or else by its name.
Result<Target, std::string> find_target(AgentsRuntime& runtime, const AgentIdentity& agent,
                                        const std::string& server);

// The text that an agent gets from the tool list_servers: the shared servers, and what it may do on each.
Result<std::string, std::string> list_servers(const Shares& shares);

} // namespace velith::agents::tools
