/*
 * Registers both sides of sharing, the owner's commands before the recipient's.
 */
#include "sharing/commands/commands.h"

namespace velith::sharing {

void register_commands(shell::Commands& commands) {
    register_owner_commands(commands);
    register_recipient_commands(commands);
}

} // namespace velith::sharing
