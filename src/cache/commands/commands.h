#pragma once

#include "shell/commands.h"

namespace velith::cache {

void register_commands(shell::Commands& commands);

} // namespace velith::cache
