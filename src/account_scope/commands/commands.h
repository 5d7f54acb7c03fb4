#pragma once

#include "shell/commands.h"

namespace velith::account_scope {

void register_commands(shell::Commands& commands);
void register_account_commands(shell::Commands& commands); // as part of them

} // namespace velith::account_scope
