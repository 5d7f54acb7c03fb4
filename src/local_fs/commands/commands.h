/*
 * Declares the call that adds the local file commands to a registry.
 */
#pragma once

#include "shell/commands.h"

namespace velith::local_fs {

void register_commands(shell::Commands& commands);

} // namespace velith::local_fs
