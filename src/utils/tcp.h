#pragma once

#include "utils/descriptor.h"
#include "utils/result.h"

#include <chrono>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <sys/socket.h>

namespace velith::tcp {

struct SocketAddress {
    sockaddr_storage value;
    socklen_t size;
};

struct DialError {
    std::string text;     // the system's own words
    bool gave_up = false; // by the token or the deadline; then there is no text
};

// A connected socket that doesn't block. A name may have several addresses, and some of them may be dead: the
// next one gets its try after a moment, and the first to answer wins.
Result<Descriptor, DialError> dial(const std::string& host, int port, const std::stop_token& stop,
                                   std::optional<std::chrono::steady_clock::time_point> deadline = {});
Result<Descriptor, DialError> dial(std::span<const SocketAddress> addresses, const std::stop_token& stop,
                                   std::optional<std::chrono::steady_clock::time_point> deadline = {});

} // namespace velith::tcp
