#pragma once

#include "shell/commands.h"

namespace velith::ssh::tunnel {

void register_commands(shell::Commands& commands);

} // namespace velith::ssh::tunnel
