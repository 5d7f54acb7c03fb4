#pragma once

#include "shell/commands.h"

namespace velith::sftp {

void register_commands(shell::Commands& commands);

// The groups of commands that it registers, each in a file of its own.
void register_session_commands(shell::Commands& commands);
void register_transfer_commands(shell::Commands& commands);
void register_file_commands(shell::Commands& commands);
void register_archive_commands(shell::Commands& commands);
void register_watcher_commands(shell::Commands& commands);

} // namespace velith::sftp
