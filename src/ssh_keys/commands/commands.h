/*
 * Declares the function that registers the commands for SSH keys.
 */
#pragma once

#include "shell/commands.h"

namespace velith::ssh::keys {

void register_commands(shell::Commands& commands);

} // namespace velith::ssh::keys
