// bench_connect velith|ssh JUMPHOSTS ROUNDTRIP: milliseconds until the prompt of a server behind so many jump
// hosts, signing in with a key. The way to the first one takes that round trip, in milliseconds.
#include "long_line.h"
#include "support/connecting_program.h"
#include "support/ssh_server.h"

#include <cstdio>

using namespace velith;
using namespace velith::support;

namespace {

struct Way {
    std::vector<int> ports;
    std::string key_file;
};

double ms_since(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

double connect_with_velith(const Way& way) {
    ConnectingProgram program;
    program.load_entry("key", vault::SshKey{.private_key = SecureString(read_file(way.key_file).value())});
    std::vector<std::string> passed;
    for (const int port : way.ports) {
        const auto id = std::to_string(port);
        program.load_host(id,
                          {.name = id,
                           .host = "127.0.0.1",
                           .port = static_cast<std::uint16_t>(port),
                           .username = "anna",
                           .authType = hosts::SshHostAuthType::public_key,
                           .sshKeyId = "key",
                           .jumpHostIds = port == way.ports.back() ? passed : std::vector<std::string>()});
        passed.push_back(id);
    }
    tasks::Event prompt;
    const auto subscription = program.app().listen("ssh-data-s", [&](const std::string&) { prompt.set(); });
    const auto start = std::chrono::steady_clock::now();
    program.connect(passed.back(), "s");
    prompt.wait();
    return ms_since(start);
}

double connect_with_ssh(const Way& way) {
    const TemporaryFolder folder;
    const auto config = (folder / "config").string();
    const auto options = "StrictHostKeyChecking no\nUserKnownHostsFile /dev/null\nLogLevel ERROR\n"
                         "IdentitiesOnly yes\nIdentityFile " +
                         way.key_file + "\n";
    if (!replace_file(config, options))
        return 0;
    auto command = fmt::format("exec ssh -tt -F {} -p {} anna@127.0.0.1", config, way.ports.back());
    for (std::size_t i = 0; i + 1 < way.ports.size(); ++i)
        command += fmt::format("{}anna@127.0.0.1:{}", i == 0 ? " -J " : ",", way.ports[i]);
    const auto start = std::chrono::steady_clock::now();
    std::FILE* ssh = ::popen(command.c_str(), "re");
    std::fgetc(ssh);
    return ms_since(start);
}

} // namespace

int main(int, char** arguments) {
    const std::string program = arguments[1];
    const std::vector<SshServer> servers(std::stoul(arguments[2]) + 1);
    const std::chrono::milliseconds round_trip(std::stoi(arguments[3]));
    Way way{{}, servers[0].key_file()};
    for (const auto& server : servers) {
        if (&server != &servers[0])
            output_of(fmt::format("cp {}.pub {}.pub", way.key_file, server.key_file()));
        way.ports.push_back(server.port());
    }
    const LongLine line(way.ports[0], round_trip / 2);
    if (round_trip.count() > 0)
        way.ports[0] = line.port();
    std::printf("%f\n", program == "ssh" ? connect_with_ssh(way) : connect_with_velith(way));
    std::fflush(stdout);
    std::_Exit(0); // nobody ends the line
}
