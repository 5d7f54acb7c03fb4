#pragma once

#include "shell/commands.h"

namespace velith::ssh::config_export {

void register_commands(shell::Commands& commands);

} // namespace velith::ssh::config_export
