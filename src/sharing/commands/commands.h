#pragma once

#include "shell/commands.h"

namespace velith::sharing {

void register_commands(shell::Commands& commands);

// register_commands calls these two, one for each side of a share.
void register_owner_commands(shell::Commands& commands);
void register_recipient_commands(shell::Commands& commands);

} // namespace velith::sharing
