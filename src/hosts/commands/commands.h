/*
 * Declares the function that adds the host commands to the shell.
 */
#pragma once

#include "shell/commands.h"

namespace velith::hosts {

void register_commands(shell::Commands& commands);

} // namespace velith::hosts
