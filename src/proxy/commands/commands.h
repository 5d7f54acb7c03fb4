#pragma once

#include "key_manager/key_manager.h"
#include "shell/commands.h"

namespace velith::cloud_proxy {

void register_commands(shell::Commands& commands);

// register_commands calls these. Each registers the commands of one file.
void register_fetch_commands(shell::Commands& commands);
void register_socket_commands(shell::Commands& commands);
void register_device_commands(shell::Commands& commands,
                              std::chrono::milliseconds timeout = std::chrono::seconds(10));

// The id of the signed-in account. The key manager's lock is held only to read it, and not while a request
// waits for a server.
std::optional<std::string> signed_in_now(key_manager::KeyManagerState& keys);

} // namespace velith::cloud_proxy
