#pragma once

#include "shell/commands.h"

namespace velith::sharing {

void register_commands(shell::Commands& commands);

// The groups of commands that it registers.
void register_owner_commands(shell::Commands& commands);
void register_recipient_commands(shell::Commands& commands);

} // namespace velith::sharing
