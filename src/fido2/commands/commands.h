/*
 * Declares the function that adds the FIDO2 commands and events to the shell.
 */
#pragma once

#include "shell/commands.h"

namespace velith::fido2 {

void register_commands(shell::Commands& commands);

} // namespace velith::fido2
