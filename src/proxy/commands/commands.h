#pragma once

#include "key_manager/key_manager.h"
#include "shell/commands.h"

namespace velith::cloud_proxy {

void register_commands(shell::Commands& commands);

// The groups of commands that it registers.
void register_fetch_commands(shell::Commands& commands);
void register_socket_commands(shell::Commands& commands);
void register_device_commands(shell::Commands& commands,
                              std::chrono::milliseconds timeout = std::chrono::seconds(10));

// The key manager's lock is released at once, so that no request waits for a server under it.
std::optional<std::string> signed_in_now(key_manager::KeyManagerState& keys);

} // namespace velith::cloud_proxy
