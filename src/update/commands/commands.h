/*
 * Declares the function that adds the update commands to the shell.
 */
#pragma once

#include "shell/commands.h"

namespace velith::update {

void register_commands(shell::Commands& commands);

} // namespace velith::update
