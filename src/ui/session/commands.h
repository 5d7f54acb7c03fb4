/*
 * Declares how this namespace's commands get into a shell::Commands.
 */
#pragma once

#include "shell/commands.h"

namespace velith::ui::session {

void register_commands(shell::Commands& commands);

} // namespace velith::ui::session
