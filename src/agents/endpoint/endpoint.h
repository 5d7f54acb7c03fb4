#pragma once

#include "agents/runtime/runtime.h"

namespace velith::agents {

// Answers agents on the port. Every request must carry an access key, also within a session of the protocol.
mcp::Handler endpoint(AgentsRuntime& runtime, std::uint16_t port);

} // namespace velith::agents
