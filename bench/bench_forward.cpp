// bench_forward velith|ssh plenty|beside
//   plenty  milliseconds for 500 MB down, for 500 MB up and for 400 short connections through a forward
//   beside  milliseconds for one short connection while an upload fills a line of 1 MB/s
#include "long_line.h"
#include "ssh/tunnel/commands/commands.h"
#include "ssh/tunnel/manager.h"
#include "ssh_peers.h"
#include "support/comes_true.h"

#include <array>

using namespace velith;
using namespace velith::support;

namespace {

constexpr std::size_t plenty = 500'000'000;

// The first byte of a connection; all are answered with one byte at least.
enum Wish : char { download = 'd', upload = 'u', answer = 'a' };

void send_plenty(int socket) {
    static const std::string piece(250'000, 'x');
    for (std::size_t sent = 0; sent < plenty; sent += piece.size())
        if (::send(socket, piece.data(), piece.size(), MSG_NOSIGNAL) < 0)
            return;
}

std::size_t count_to_end(int socket) {
    char buffer[256 * 1024];
    std::size_t count = 0;
    for (ssize_t got; (got = ::recv(socket, buffer, sizeof buffer, 0)) > 0;)
        count += static_cast<std::size_t>(got);
    return count;
}

// What stands behind the forward.
int start_service() {
    auto listener = listen_on_loopback(128);
    const int port = port_of(listener.get());
    tasks::spawn([listener = std::move(listener)] {
        while (Descriptor client{accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC)})
            tasks::spawn([client = std::move(client)] {
                char wish = 0;
                ::recv(client.get(), &wish, 1, 0);
                if (wish == download)
                    send_plenty(client.get());
                else if (wish == answer || count_to_end(client.get()) == plenty)
                    ::send(client.get(), &wish, 1, MSG_NOSIGNAL);
            });
    });
    return port;
}

// False when it didn't get what it wanted.
bool visit(int port, Wish wish) {
    const auto socket = connect_to(port);
    ::send(socket.get(), &wish, 1, MSG_NOSIGNAL);
    if (wish == upload) {
        send_plenty(socket.get());
        shutdown(socket.get(), SHUT_WR);
    }
    return count_to_end(socket.get()) == (wish == download ? plenty : 1);
}

double time_of(int port, Wish wish, int times = 1) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < times; ++i)
        if (!visit(port, wish))
            return 0;
    return ms_since(start);
}

class ForwardingProgram : public ConnectingProgram {
  public:
    ForwardingProgram() {
        ssh::tunnel::register_commands(commands_);
        app_.manage<ssh::tunnel::TunnelManager>().reset_for_owner(sessions_.owner_epoch());
    }
};

} // namespace

int main(int, char** arguments) {
    const bool is_own = std::string(arguments[1]) == "velith";
    const bool is_beside = std::string(arguments[2]) == "beside";
    const SshServer server;
    const LongLine line(server.port(), {}, 1e6);
    const int way = is_beside ? line.port() : server.port();
    const int service = start_service();
    const int port = free_port();

    ForwardingProgram program;
    if (is_own) {
        load_key_host(program, "host", way, server.key_file());
        program.call("tunnel_start",
                     fmt::format(R"({{"input":{{"hostEntryId":"host","forwards":[{{"id":"f","localPort":{},)"
                                 R"("targetHost":"127.0.0.1","targetPort":{}}}]}}}})",
                                 port, service));
    } else {
        // Without a terminal it holds small packets back, and each connection takes 70 ms.
        const auto command = fmt::format("{} -tt -L {}:127.0.0.1:{} 2>/dev/null",
                                         ssh_command(way, server.key_file()), port, service);
        if (!::popen(command.c_str(), "re"))
            return 1;
    }
    if (!comes_true([&] { return visit(port, answer); }))
        return 1;

    if (is_beside) {
        tasks::spawn([=] { visit(port, upload); });
        std::this_thread::sleep_for(std::chrono::seconds(1));
        std::printf("%f\n", time_of(port, answer));
    } else {
        const std::array times{time_of(port, download), time_of(port, upload), time_of(port, answer, 400)};
        std::printf("%f %f %f\n", times[0], times[1], times[2]);
    }
    std::fflush(stdout);
    std::_Exit(0); // nobody ends the line
}
