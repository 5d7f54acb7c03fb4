#pragma once

#include "shell/commands.h"
#include "ssh/session/manager.h"

namespace velith::ssh {

// The pages' commands are built on these functions, and agents' tools call some of them too.
Result<void, std::string> send_to_session(SshSessionManager& sessions, const std::string& session_id,
                                          ByteView bytes);
Result<void, std::string> resize_session(SshSessionManager& sessions, const std::string& session_id,
                                         std::uint32_t columns, std::uint32_t rows);
// Ends a live session, and waits for the goodbye to its host. If the session has ended already, its record is
// dropped.
Result<void, SshError> disconnect_session(SshSessionManager& sessions, const std::string& session_id);

void register_terminal_commands(shell::Commands& commands);

} // namespace velith::ssh
