// bench_connect velith|ssh JUMPHOSTS ROUNDTRIP COUNT: milliseconds until so many terminals at once have the
// prompt of a server behind so many jump hosts, signing in with a key. The way to the first one takes that
// round trip, in milliseconds.
#include "long_line.h"
#include "ssh_peers.h"

#include <cstdio>

using namespace velith;
using namespace velith::support;

namespace {

// Measures how long it takes until several terminals, opened at once through the same chain of
// jump hosts, have sent their first output. The main function starts the servers, makes one key
// fit them all and, for a round trip above zero, puts a slow line before the first. The ports in a
// way run from the first jump host to the target, which is last. Both programs get the same way,
// and a result of 0 stands for failure.
struct Way {
    std::vector<int> ports;
    std::string key_file;
};

// Only the target is loaded with the jump hosts: for ports 4001, 4002 and 4003, host "4003" gets
// "4001" and "4002", and those two get none. The listeners exist before the first call, so no
// early output is missed, and terminal i is heard under ssh-data-i.
double connect_with_velith(const Way& way, int count) {
    ConnectingProgram program;
    std::vector<std::string> passed;
    for (const int port : way.ports) {
        const auto id = std::to_string(port);
        load_key_host(program, id, port, way.key_file,
                      port == way.ports.back() ? passed : std::vector<std::string>());
        passed.push_back(id);
    }
    std::vector<tasks::Event> prompts(count);
    std::vector<shell::Subscription> subscriptions;
    for (int i = 0; i < count; ++i)
        subscriptions.push_back(program.app().listen(fmt::format("ssh-data-{}", i),
                                                     [&, i](const std::string&) { prompts[i].set(); }));
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::jthread> calls;
    for (int i = 0; i < count; ++i)
        calls.emplace_back([&, i] { program.connect(passed.back(), std::to_string(i)); });
    // All waits share one deadline, a minute after the start, however many terminals there are.
    for (const auto& prompt : prompts)
        if (!prompt.wait({}, start + std::chrono::minutes(1)))
            return 0;
    return ms_since(start);
}

// For ports 4001, 4002 and 4003 this adds -J with the first two, separated by a comma; without
// jump hosts it adds nothing. -tt forces a terminal although the input is not one.
double connect_with_ssh(const Way& way, int count) {
    auto command = ssh_command(way.ports.back(), way.key_file) + " -tt";
    for (std::size_t i = 0; i + 1 < way.ports.size(); ++i)
        command += fmt::format("{}anna@127.0.0.1:{}", i == 0 ? " -J " : ",", way.ports[i]);
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::FILE*> outputs;
    for (int i = 0; i < count; ++i)
        outputs.push_back(::popen(command.c_str(), "re"));
    // Reading one byte from each in turn ends when the slowest has answered, so the order doesn't
    // matter.
    for (std::FILE* output : outputs)
        if (std::fgetc(output) == EOF)
            return 0;
    return ms_since(start);
}

} // namespace

int main(int, char** arguments) {
    const std::string program = arguments[1];
    std::deque<SshServer> servers;
    // One server more than there are jump hosts, for the target. The raised MaxStartups lets many
    // unauthenticated connections stand open at once, which sshd would otherwise begin to drop.
    for (int i = 0; i <= std::stoi(arguments[2]); ++i)
        servers.emplace_back("MaxStartups 100");
    const int count = std::stoi(arguments[4]);
    const std::chrono::milliseconds round_trip(std::stoi(arguments[3]));
    Way way{{}, servers[0].key_file()};
    for (const auto& server : servers) {
        if (&server != &servers[0])
            output_of(fmt::format("cp {}.pub {}.pub", way.key_file, server.key_file()));
        way.ports.push_back(server.port());
    }
    const LongLine line(way.ports[0], round_trip / 2);
    // The line delays each direction by half the round trip. For zero it is left out of the way
    // altogether.
    if (round_trip.count() > 0)
        way.ports[0] = line.port();
    std::printf("%f\n", program == "ssh" ? connect_with_ssh(way, count) : connect_with_velith(way, count));
    std::fflush(stdout);
    std::_Exit(0); // nobody ends the line
}
