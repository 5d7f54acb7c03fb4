#pragma once

#include "shell/commands.h"

namespace velith::ssh {

void register_host_key_commands(shell::Commands& commands);

} // namespace velith::ssh
