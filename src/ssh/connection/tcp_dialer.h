/*
 * Declares two ways to open a TCP socket, by host name and port or from a list of addresses. Both
 * take a stop token, and set no deadline unless the caller gives one.
 */
#pragma once

#include "ssh/connection/connection_error.h"
#include "utils/tcp.h"

#include <chrono>
#include <optional>
#include <span>
#include <stop_token>
#include <string>

namespace velith::ssh {

using tcp::SocketAddress;

// The same as tcp::dial, but a failure is a ConnectionError.
Result<Descriptor, ConnectionError>
dial_tcp(const std::string& host, int port, const std::stop_token& stop,
         std::optional<std::chrono::steady_clock::time_point> deadline = {});
Result<Descriptor, ConnectionError>
dial_tcp(std::span<const SocketAddress> addresses, const std::stop_token& stop,
         std::optional<std::chrono::steady_clock::time_point> deadline = {});

} // namespace velith::ssh
