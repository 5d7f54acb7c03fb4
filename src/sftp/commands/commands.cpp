/*
 * Registers the session, transfer, file, archive and watcher commands, in this order, with the one
 * `commands` it is given.
 */
#include "sftp/commands/commands.h"

namespace velith::sftp {

void register_commands(shell::Commands& commands) {
    register_session_commands(commands);
    register_transfer_commands(commands);
    register_file_commands(commands);
    register_archive_commands(commands);
    register_watcher_commands(commands);
}

} // namespace velith::sftp
