#pragma once

#include "agents/runtime/runtime.h"

namespace velith::agents {

// What answers on the port. Every request shows its access key, also inside a session of the protocol.
mcp::Handler endpoint(AgentsRuntime& runtime, std::uint16_t port);

} // namespace velith::agents
