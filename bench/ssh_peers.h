#pragma once

#include "support/connecting_program.h"
#include "support/ssh_server.h"

// The two clients that are compared: they sign in with the same key and use the same cipher.
namespace velith::support {

inline void load_key_host(ConnectingProgram& program, const std::string& id, int port,
                          const std::string& key_file, std::vector<std::string> jump_hosts = {}) {
    program.load_entry("key", vault::SshKey{.private_key = SecureString(read_file(key_file).value())});
    program.load_host(id, {.name = id,
                           .host = "127.0.0.1",
                           .port = static_cast<std::uint16_t>(port),
                           .username = "anna",
                           .authType = hosts::SshHostAuthType::public_key,
                           .sshKeyId = "key",
                           .jumpHostIds = std::move(jump_hosts)});
}

// The file's path. Only what stands in a file counts for jump hosts too.
inline std::string ssh_config(const std::string& key_file) {
    const auto config = key_file + ".config";
    if (!std::filesystem::exists(config))
        replace_file(config, "StrictHostKeyChecking no\nUserKnownHostsFile /dev/null\nLogLevel ERROR\n"
                             "Ciphers aes128-gcm@openssh.com\nIdentitiesOnly yes\nIdentityFile " +
                                 key_file + "\n")
            .value();
    return config;
}

// For a shell; further options may follow.
inline std::string ssh_command(int port, const std::string& key_file) {
    return fmt::format("exec ssh -F {} -p {} anna@127.0.0.1", ssh_config(key_file), port);
}

inline double ms_since(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

} // namespace velith::support
