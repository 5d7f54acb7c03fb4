#pragma once

#include "ssh/connection/connection_error.h"
#include "utils/descriptor.h"
#include "utils/result.h"

#include <chrono>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <sys/socket.h>

namespace velith::ssh {

struct SocketAddress {
    sockaddr_storage value;
    socklen_t size;
};

// A connected socket. A name may have several addresses, and some of them may be dead: the next one gets its
// try after a moment, and the first to answer wins.
Result<Descriptor, ConnectionError>
dial_tcp(const std::string& host, int port, const std::stop_token& stop,
         std::optional<std::chrono::steady_clock::time_point> deadline = {});
Result<Descriptor, ConnectionError>
dial_tcp(std::span<const SocketAddress> addresses, const std::stop_token& stop,
         std::optional<std::chrono::steady_clock::time_point> deadline = {});

} // namespace velith::ssh
