#pragma once

#include "shell/commands.h"

namespace velith::account_scope {

void register_commands(shell::Commands& commands);

} // namespace velith::account_scope
