#pragma once

#include "agents/runtime/runtime.h"

namespace velith::agents {

// Gives the program's runtime its endpoint, and lets it follow terminals and the account. For the main
// thread, before any terminal is open.
void set_up(const shell::App& app);

} // namespace velith::agents
