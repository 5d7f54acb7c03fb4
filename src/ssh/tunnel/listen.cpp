#include "ssh/tunnel/listen.h"

#include "error/io_error.h"
#include "ssh/connection/relay_sink.h"
#include "ssh/connection/tcp_dialer.h"
#include "ssh/tunnel/manager.h"
#include "utils/log.h"
#include "utils/text.h"
#include "utils/waker.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <fcntl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <poll.h>
#include <unistd.h>

namespace velith::ssh::tunnel {

namespace {

using namespace std::chrono_literals;

SocketAddress loopback(int family, std::uint16_t port) {
    SocketAddress address{};
    if (family == AF_INET) {
        const sockaddr_in v4{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        std::memcpy(&address.value, &v4, address.size = sizeof v4);
    } else {
        const sockaddr_in6 v6{
            .sin6_family = AF_INET6, .sin6_port = htons(port), .sin6_addr = IN6ADDR_LOOPBACK_INIT};
        std::memcpy(&address.value, &v6, address.size = sizeof v6);
    }
    return address;
}

const sockaddr* raw(const SocketAddress& address) {
    return reinterpret_cast<const sockaddr*>(&address.value);
}

std::uint16_t port_of(const SocketAddress& address) {
    // IPv4 and IPv6 addresses have the port at the same place.
    return ntohs(reinterpret_cast<const sockaddr_in*>(&address.value)->sin_port);
}

std::string host_of(const SocketAddress& address) {
    char text[INET6_ADDRSTRLEN] = "127.0.0.1";
    if (address.value.ss_family == AF_INET6)
        inet_ntop(AF_INET6, &reinterpret_cast<const sockaddr_in6*>(&address.value)->sin6_addr, text,
                  sizeof text);
    else
        inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(&address.value)->sin_addr, text,
                  sizeof text);
    return text;
}

// Whether something takes connections on the port already. Binding isn't enough to find out: it also succeeds
// for a port that the system redirects elsewhere, and then nobody would reach the forward.
bool answers(std::uint16_t port) {
    const auto address = loopback(AF_INET, port);
    const auto socket = dial_tcp(std::span(&address, 1), {}, std::chrono::steady_clock::now() + 500ms);
    if (!socket)
        return false;
    SocketAddress own{.value = {}, .size = sizeof own.value};
    getsockname(socket->get(), reinterpret_cast<sockaddr*>(&own.value), &own.size);
    return port_of(own) != port; // equal ports: the socket has connected to itself
}

Result<Descriptor, IoError> listen_on(int family, std::uint16_t port) {
    Descriptor listener(::socket(family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!listener)
        return Fail(IoError::last());
    const int yes = 1;
    setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    if (family == AF_INET6)
        setsockopt(listener.get(), IPPROTO_IPV6, IPV6_V6ONLY, &yes, sizeof yes);
    const auto address = loopback(family, port);
    if (::bind(listener.get(), raw(address), address.size) != 0 || ::listen(listener.get(), 128) != 0)
        return Fail(IoError::last());
    return listener;
}

std::string in_use(std::uint16_t port) {
    return fmt::format("Port {} is already in use on this computer. Choose another local port.", port);
}

std::string bind_error(std::uint16_t port, const IoError& error) {
    if (error.code == EACCES || error.code == EPERM)
        return fmt::format("velith may not listen on port {} on this computer. Choose another local port; "
                           "ports below 1024 need administrator rights on Linux.",
                           port);
    if (error.code == EADDRINUSE)
        return in_use(port);
    return fmt::format("velith could not listen on port {}: {}", port, error.text);
}

// Whether there is room for another connection. Everybody on this computer can connect here, and must not use
// up the descriptors and the memory that the program needs. A new descriptor has the lowest free number,
// which tells how many are in use.
bool has_room(const Descriptor& listener) {
    constexpr long most_descriptors = 2048;
    constexpr std::size_t most_relays = 512;
    const Descriptor next(::fcntl(listener.get(), F_DUPFD_CLOEXEC, 0));
    return next && next.get() < std::min(::sysconf(_SC_OPEN_MAX) / 2, most_descriptors) &&
           RelayCount::now() < most_relays;
}

// Returns once the host has connected on: from then on the SSH connection's own thread relays the data.
void pass_on(TunnelManager& tunnels, HostTunnel& host, const ForwardSpec& forward, Descriptor client,
             const SocketAddress& origin, std::shared_ptr<const void> use, const std::stop_token& stop) {
    const auto connection = host.usable_connection(stop);
    if (!connection || stop.stop_requested())
        return;
    const auto opened =
        connection->forward({forward.targetHost, forward.targetPort, host_of(origin), port_of(origin)},
                            std::move(client), stop, std::chrono::steady_clock::now() + 30s, std::move(use));
    if (stop.stop_requested())
        return;
    std::optional<std::string> error;
    if (!opened) {
        error = describe_channel_error(opened.error(), forward.destination());
        log::info("[Tunnel] Port {} of host {}: {}", forward.localPort, host.id, *error);
    }
    if (host.note_forward_error(forward.id, error))
        tunnels.announce();
}

// What a connection keeps as long as it lasts. The forward may have waited for it to end.
std::shared_ptr<const void> new_use(TunnelManager& tunnels, const std::weak_ptr<const void>& of_forward) {
    auto use = of_forward.lock();
    const auto* address = use.get();
    return {address, [&tunnels, use = std::move(use)](const void*) mutable {
                use.reset();
                tasks::spawn([&tunnels] { tunnels.end_abandoned(); });
            }};
}

} // namespace

Result<std::vector<Descriptor>, std::string> bind_loopback(std::uint16_t port) {
    if (answers(port))
        return Fail(in_use(port));
    std::vector<Descriptor> listeners;
    auto v4 = listen_on(AF_INET, port);
    if (!v4)
        return Fail(bind_error(port, v4.error()));
    listeners.push_back(std::move(*v4));
    auto v6 = listen_on(AF_INET6, port);
    if (v6)
        listeners.push_back(std::move(*v6));
    else if (v6.error().code == EADDRINUSE)
        return Fail(in_use(port));
    else
        log::debug("[Tunnel] Not listening on [::1]:{}: {}", port, v6.error().text);
    return listeners;
}

void accept_connections(TunnelManager& tunnels, const std::shared_ptr<HostTunnel>& host,
                        const ForwardSpec& forward, std::vector<Descriptor> listeners,
                        const std::weak_ptr<const void>& use, const std::stop_token& stop) {
    const Waker waker;
    const std::stop_callback on_stop(stop, [&] { waker.wake(); });
    std::vector<pollfd> polls{{waker.descriptor(), POLLIN, 0}};
    for (const auto& listener : listeners)
        polls.push_back({listener.get(), POLLIN, 0});
    bool is_full = false;
    while (!stop.stop_requested()) {
        ::poll(polls.data(), polls.size(), -1);
        if (!has_room(listeners.front())) {
            if (!std::exchange(is_full, true))
                log::warn("[Tunnel] New connections on port {} have to wait: too many are open",
                          forward.localPort);
            tasks::wait_for(stop, 100ms);
            continue;
        }
        is_full = false;
        for (const auto& listener : listeners) {
            SocketAddress origin{.value = {}, .size = sizeof origin.value};
            Descriptor client(::accept4(listener.get(), reinterpret_cast<sockaddr*>(&origin.value),
                                        &origin.size, SOCK_NONBLOCK | SOCK_CLOEXEC));
            if (client) {
                tasks::spawn([&tunnels, host, forward, client = std::move(client), origin,
                              use = new_use(tunnels, use), stop,
                              counted = std::make_unique<RelayCount>()] mutable {
                    pass_on(tunnels, *host, forward, std::move(client), origin, std::move(use), stop);
                });
            } else if (errno != EAGAIN && errno != EINTR) {
                log::warn("[Tunnel] Could not accept a connection on port {}: {}", forward.localPort,
                          IoError::last().text);
                tasks::wait_for(stop, 100ms);
            }
        }
    }
}

std::string describe_channel_error(const ConnectionError& error, const std::string& destination) {
    if (error.kind == ConnectionError::Kind::timed_out)
        return fmt::format("The server did not answer in time when asked to connect to {}.", destination);
    if (error.kind != ConnectionError::Kind::refused)
        return "The connection to the server failed: " + error.text;
    switch (error.code) {
    case 1: return "The server does not allow port forwarding (AllowTcpForwarding).";
    case 2:
        return fmt::format("The server could not connect to {}. Is anything listening there?", destination);
    case 3: return "The server does not support port forwarding.";
    case 4: return "The server is out of resources for another connection.";
    default: break;
    }
    const auto said = text::without_controls(error.text, 200);
    const auto reason = text::trim(said);
    return reason.empty() ? fmt::format("The server refused the connection to {}.", destination)
                          : fmt::format("The server refused the connection to {} ({}).", destination, reason);
}

} // namespace velith::ssh::tunnel
