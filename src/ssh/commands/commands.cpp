#include "ssh/commands/commands.h"

#include "ssh/commands/connect.h"
#include "ssh/commands/terminals.h"

namespace velith::ssh {

void register_commands(shell::Commands& commands) {
    register_connect_commands(commands);
    register_terminal_commands(commands);
}

} // namespace velith::ssh
