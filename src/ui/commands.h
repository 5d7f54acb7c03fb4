#pragma once

#include "shell/commands.h"

namespace velith::ui {

// The commands of the windows on the screen. The session model and the drags register their own.
void register_commands(shell::Commands& commands);

} // namespace velith::ui
