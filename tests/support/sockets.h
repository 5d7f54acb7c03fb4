#pragma once

#include "utils/descriptor.h"

#include <arpa/inet.h>
#include <string>
#include <sys/socket.h>
#include <vector>

namespace velith::support {

// On 127.0.0.1; without a port, on a free one. While nobody listens there, others may bind it by its number.
inline Descriptor bind_to_loopback(int port = 0) {
    const sockaddr_in address{.sin_family = AF_INET,
                              .sin_port = htons(static_cast<std::uint16_t>(port)),
                              .sin_addr = {htonl(INADDR_LOOPBACK)}};
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int yes = 1;
    ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    ::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
    return socket;
}

inline Descriptor listen_on_loopback(int backlog = 16, int port = 0) {
    auto listener = bind_to_loopback(port);
    ::listen(listener.get(), backlog);
    return listener;
}

inline int port_of(int socket) {
    sockaddr_in address;
    socklen_t size = sizeof address;
    ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

// Kept to the end, so that the system gives it to no other program before it is used, or while nobody may
// listen there.
inline int free_port() {
    static std::vector<Descriptor> kept;
    return port_of(kept.emplace_back(bind_to_loopback()).get());
}

// None when nobody listens there.
inline Descriptor connect_to(int port) {
    const sockaddr_in address{.sin_family = AF_INET,
                              .sin_port = htons(static_cast<std::uint16_t>(port)),
                              .sin_addr = {htonl(INADDR_LOOPBACK)}};
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        return {};
    return socket;
}

// Until the other side ends or is gone.
inline std::string receive_all(int socket) {
    std::string text;
    char buffer[64 * 1024];
    for (ssize_t size; (size = ::recv(socket, buffer, sizeof buffer, 0)) > 0;)
        text.append(buffer, static_cast<std::size_t>(size));
    return text;
}

} // namespace velith::support
