#pragma once

#include "shell/commands.h"

namespace velith::kt {

void register_commands(shell::Commands& commands);

// register_commands calls these. Each registers the commands of one file.
void register_audit_commands(shell::Commands& commands);
void register_safety_commands(shell::Commands& commands);

} // namespace velith::kt
