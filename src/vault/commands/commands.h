#pragma once

#include "shell/commands.h"

namespace velith::vault {

void register_commands(shell::Commands& commands);
void register_login_commands(shell::Commands& commands);

} // namespace velith::vault
