#pragma once

#include "utils/tcp.h"

#include <optional>
#include <string>

namespace velith::http {

// The proxy that the environment names for "https" addresses: https_proxy or all_proxy.
std::optional<std::string> proxy_from_environment();

// A socket that leads to the host through the proxy (CONNECT, RFC 9110, section 9.3.6, or SOCKS), or straight
// there when no_proxy names the host. A proxy that is itself reached over TLS doesn't work here, only for
// HTTP requests.
Result<Descriptor, tcp::DialError> dial_through(const std::string& proxy, const std::string& host, int port,
                                                const std::stop_token& stop,
                                                std::chrono::steady_clock::time_point deadline);

} // namespace velith::http
