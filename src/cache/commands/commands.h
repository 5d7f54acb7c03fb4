#pragma once

#include "shell/commands.h"

namespace velith::cache {

void register_commands(shell::Commands& commands);
void register_account_commands(shell::Commands& commands); // as part of them

} // namespace velith::cache
