#pragma once

#include "shell/commands.h"

namespace velith::teams {

void register_commands(shell::Commands& commands);

// register_commands calls these too, one for each group of commands.
void register_invite_commands(shell::Commands& commands);
void register_link_commands(shell::Commands& commands);
void register_pin_commands(shell::Commands& commands);
void register_sealing_commands(shell::Commands& commands);

} // namespace velith::teams
