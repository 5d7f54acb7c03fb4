#pragma once

#include "shell/commands.h"

namespace velith::ssh {

void register_session_log_commands(shell::Commands& commands);

} // namespace velith::ssh
