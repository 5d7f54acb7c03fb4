/*
 * Lets the shell's `Commands` take in the commands for backups.
 */
#pragma once

#include "shell/commands.h"

namespace velith::vault::backup {

void register_commands(shell::Commands& commands);

} // namespace velith::vault::backup
