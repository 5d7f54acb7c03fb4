#pragma once

#include "shell/commands.h"

namespace velith::lib {

// Everything that pages can call and hear.
void register_commands(shell::Commands& commands);

} // namespace velith::lib
