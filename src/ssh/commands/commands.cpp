/*
 * Registers the SSH commands by passing the shell's registry to each group's own function in turn;
 * a further group needs its call here.
 */
#include "ssh/commands/commands.h"

#include "ssh/commands/connect.h"
#include "ssh/commands/host_keys.h"
#include "ssh/commands/session_logs.h"
#include "ssh/commands/terminals.h"

namespace velith::ssh {

void register_commands(shell::Commands& commands) {
    register_connect_commands(commands);
    register_host_key_commands(commands);
    register_terminal_commands(commands);
    register_session_log_commands(commands);
}

} // namespace velith::ssh
