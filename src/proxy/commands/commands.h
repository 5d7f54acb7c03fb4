#pragma once

#include "key_manager/key_manager.h"
#include "proxy/proxy_response.h"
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

// In milliseconds. The page gives a request up after some time, and a server that never ends its answer would
// otherwise fill the memory with such requests.
using Timeout = std::optional<std::uint32_t>;

// Gets the URL as the window's page could by the fetch commands, for an answer that is too large for the
// page.
Result<ProxyResponse, std::string> get_for_page(const shell::App& app, const shell::Window& window,
                                                key_manager::KeyManagerState& keys, const std::string& url,
                                                const std::optional<std::string>& user_id,
                                                const Timeout& timeout);

} // namespace velith::cloud_proxy
