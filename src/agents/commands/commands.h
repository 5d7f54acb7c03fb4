#pragma once

#include "shell/commands.h"

namespace velith::agents {

void register_commands(shell::Commands& commands);

// The two groups of commands that it registers.
void register_settings_commands(shell::Commands& commands);
void register_share_commands(shell::Commands& commands);

} // namespace velith::agents
