#pragma once

#include "shell/commands.h"

namespace velith::fingerprints {

void register_commands(shell::Commands& commands);

} // namespace velith::fingerprints
