#pragma once

#include "shell/commands.h"

namespace velith::cache {

void register_commands(shell::Commands& commands);
void register_account_commands(shell::Commands& commands); // called by register_commands

} // namespace velith::cache
