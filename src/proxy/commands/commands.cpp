/*
 * Gathers the proxy's commands under one call and reads, under the key manager's lock, who is
 * signed in.
 */
#include "proxy/commands/commands.h"

namespace velith::cloud_proxy {

void register_commands(shell::Commands& commands) {
    register_fetch_commands(commands);
    register_socket_commands(commands);
    register_device_commands(commands);
}

std::optional<std::string> signed_in_now(key_manager::KeyManagerState& keys) {
    const auto manager = keys.lock();
    // The id is copied out before the lock ends.
    return manager->session() ? std::optional(manager->session()->user_id) : std::nullopt;
}

} // namespace velith::cloud_proxy
