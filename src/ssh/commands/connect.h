#pragma once

#include "shell/commands.h"

namespace velith::ssh {

void register_connect_commands(shell::Commands& commands);

} // namespace velith::ssh
