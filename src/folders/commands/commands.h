/*
 * Declares the function that adds the folder commands to the shell.
 */
#pragma once

#include "shell/commands.h"

namespace velith::folders {

void register_commands(shell::Commands& commands);

} // namespace velith::folders
