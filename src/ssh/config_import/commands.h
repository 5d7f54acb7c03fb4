#pragma once

#include "shell/commands.h"

namespace velith::ssh::config_import {

void register_commands(shell::Commands& commands);

} // namespace velith::ssh::config_import
