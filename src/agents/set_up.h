#pragma once

#include "agents/runtime/runtime.h"

namespace velith::agents {

// Connects the agents' runtime with the endpoint that agents call, with the terminals and with the account.
// Call it on the main thread, before any terminal is open.
void set_up(const shell::App& app);

} // namespace velith::agents
