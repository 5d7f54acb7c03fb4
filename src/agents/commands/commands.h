#pragma once

#include "shell/commands.h"

namespace velith::agents {

void register_commands(shell::Commands& commands);

// `register_commands` calls these two.
void register_settings_commands(shell::Commands& commands);
void register_share_commands(shell::Commands& commands);

} // namespace velith::agents
