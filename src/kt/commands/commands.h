#pragma once

#include "shell/commands.h"

namespace velith::kt {

void register_commands(shell::Commands& commands);

// The groups of commands that it registers.
void register_audit_commands(shell::Commands& commands);
void register_safety_commands(shell::Commands& commands);

} // namespace velith::kt
