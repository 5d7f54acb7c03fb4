#include "ssh/commands/commands.h"

#include "ssh/commands/connect.h"

namespace velith::ssh {

void register_commands(shell::Commands& commands) {
    register_connect_commands(commands);
}

} // namespace velith::ssh
