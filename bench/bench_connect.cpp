// bench_connect velith|ssh JUMPHOSTS: milliseconds until the prompt of a server behind so many jump hosts,
// signing in with a key.
#include "support/connecting_program.h"
#include "support/ssh_server.h"

#include <cstdio>

using namespace velith;
using namespace velith::support;

namespace {

using Time = std::chrono::steady_clock::time_point;

Time connect_with_velith(std::span<const SshServer> servers) {
    ConnectingProgram program;
    program.load_entry("key",
                       vault::SshKey{.private_key = SecureString(read_file(servers[0].key_file()).value())});
    std::vector<std::string> route;
    for (const auto& server : servers) {
        const auto id = std::to_string(server.port());
        program.load_host(id,
                          {.name = id,
                           .host = "127.0.0.1",
                           .port = static_cast<std::uint16_t>(server.port()),
                           .username = "anna",
                           .authType = hosts::SshHostAuthType::public_key,
                           .sshKeyId = "key",
                           .jumpHostIds = &server == &servers.back() ? route : std::vector<std::string>()});
        route.push_back(id);
    }
    tasks::Event prompt;
    const auto subscription = program.app().listen("ssh-data-s", [&](const std::string&) { prompt.set(); });
    const auto start = std::chrono::steady_clock::now();
    program.connect(route.back(), "s");
    prompt.wait();
    return start;
}

Time connect_with_ssh(std::span<const SshServer> servers) {
    const TemporaryFolder folder;
    const auto config = (folder / "config").string();
    if (!replace_file(config, "StrictHostKeyChecking no\nUserKnownHostsFile /dev/null\nLogLevel ERROR\n"
                              "IdentitiesOnly yes\nIdentityFile " +
                                  servers[0].key_file() + "\n"))
        std::abort();
    std::string jumps;
    for (const auto& server : servers.first(servers.size() - 1))
        jumps += fmt::format("{}anna@127.0.0.1:{}", jumps.empty() ? "-J " : ",", server.port());
    const auto command =
        fmt::format("exec ssh -tt -F {} {} -p {} anna@127.0.0.1", config, jumps, servers.back().port());
    const auto start = std::chrono::steady_clock::now();
    std::FILE* ssh = ::popen(command.c_str(), "r");
    std::fgetc(ssh);
    return start;
}

} // namespace

int main(int, char** arguments) {
    std::vector<SshServer> servers(std::stoul(arguments[2]) + 1);
    for (const auto& server : servers)
        output_of("cp " + servers[0].key_file() + ".pub " + server.key_file() + ".pub || true");
    const auto start =
        arguments[1] == std::string_view("ssh") ? connect_with_ssh(servers) : connect_with_velith(servers);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    std::printf("%f\n", time.count());
    std::fflush(stdout);
    std::_Exit(0);
}
