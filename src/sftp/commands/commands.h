#pragma once

#include "shell/commands.h"

namespace velith::sftp {

void register_commands(shell::Commands& commands);

// register_commands calls these. Each registers the commands of one file.
void register_session_commands(shell::Commands& commands);
void register_transfer_commands(shell::Commands& commands);
void register_file_commands(shell::Commands& commands);
void register_archive_commands(shell::Commands& commands);
void register_watcher_commands(shell::Commands& commands);

} // namespace velith::sftp
