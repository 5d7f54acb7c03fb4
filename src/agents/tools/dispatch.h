#pragma once

#include "agents/records/identity.h"
#include "utils/json_value.h"

namespace velith::agents {
class AgentsRuntime;
}

namespace velith::agents::tools {

// Runs the tool of that name. Every failure is an outcome too, with a sentence for the agent.
Outcome dispatch(AgentsRuntime& runtime, const AgentIdentity& agent, const std::string& name,
                 const json::Value& arguments);

} // namespace velith::agents::tools
