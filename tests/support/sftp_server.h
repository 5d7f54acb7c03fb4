#pragma once

#include "sftp/client/client.h"
#include "support/socket_stream.h"

#include <csignal>
#include <filesystem>
#include <spawn.h>
#include <stdexcept>
#include <sys/wait.h>

namespace velith::support {

// Debian's sftp-server as a child process, and the stream to it. It sees this computer's files.
class SftpServerProcess : public SocketStream {
  public:
    // The launcher is shell text that ends in the way to run the program.
    static constexpr auto plain = "exec";
    static constexpr auto as_nobody = "exec setpriv --reuid 65534 --regid 65534 --clear-groups";
    // No file gets longer than 100 KiB.
    static constexpr auto with_small_disk = "trap '' XFSZ; ulimit -f 200; exec";

    // The file is a mounted one with the text "old", as /etc/hosts is in many containers. Only this server
    // sees it, and no more than 1 MB has room there.
    static std::string with_mounted(const std::string& file, const std::string& further_command = "true",
                                    const std::string& options = "") {
        return "exec unshare --mount sh -c 'mount -t tmpfs -o size=1m none /mnt && printf old >/mnt/file && "
               "mount --bind /mnt/file " +
               file + " && " + further_command + " && exec \"$0\" " + options + "'";
    }

    // For this server, the folder is a full disk with one file: "file" with the text "old".
    static std::string with_full_disk(const std::string& folder) {
        return "exec unshare --mount sh -c 'mount -t tmpfs -o size=64k none " + folder + " && cd " + folder +
               " && printf old >file && ! head -c 1m /dev/zero >rest 2>/dev/null && exec \"$0\"'";
    }

    explicit SftpServerProcess(const std::string& launcher = plain)
        : SftpServerProcess(launcher, socket_pair()) {}

    ~SftpServerProcess() override {
        kill();
        ::waitpid(process_, nullptr, 0);
    }

    void kill() const { ::kill(process_, SIGKILL); }

    // What it holds open of a folder, the folder itself included.
    std::size_t open_below(const std::filesystem::path& folder) const {
        std::size_t count = 0;
        std::error_code closed_meanwhile;
        for (const auto& link :
             std::filesystem::directory_iterator("/proc/" + std::to_string(process_) + "/fd"))
            count +=
                std::filesystem::read_symlink(link, closed_meanwhile).string().starts_with(folder.string());
        return count;
    }

  private:
    SftpServerProcess(const std::string& launcher, std::pair<Descriptor, Descriptor> ends)
        : SocketStream(std::move(ends.first)) {
        posix_spawn_file_actions_t actions;
        ::posix_spawn_file_actions_init(&actions);
        ::posix_spawn_file_actions_adddup2(&actions, ends.second.get(), STDIN_FILENO);
        ::posix_spawn_file_actions_adddup2(&actions, ends.second.get(), STDOUT_FILENO);
        const auto script = "umask 022; " + launcher + " /usr/lib/openssh/sftp-server";
        const char* const command[] = {"sh", "-c", script.c_str(), nullptr};
        const int fault =
            ::posix_spawnp(&process_, "sh", &actions, nullptr, const_cast<char* const*>(command), environ);
        ::posix_spawn_file_actions_destroy(&actions);
        if (fault != 0)
            throw std::runtime_error("sftp-server can't be started");
    }

    pid_t process_ = 0;
};

inline std::shared_ptr<sftp::SftpClient> start_sftp_client(std::unique_ptr<Stream> stream,
                                                           const Clock& clock = system_time()) {
    // On a loaded machine ten real seconds can pass without anybody's fault.
    const auto timeout = &clock == &system_time() ? std::chrono::minutes(2) : sftp::request_timeout;
    auto client = sftp::SftpClient::start(std::move(stream), {}, clock, timeout);
    if (!client)
        throw std::runtime_error("no SFTP client: " + client.error().text);
    (*client)->set_timeout(timeout);
    return *client;
}

// Round trips behind all that was asked so far. After them the server has seen those requests, and the client
// has noted when they left and what was answered. The first answer can come before it has noted the former,
// but it does so before it sends another request.
inline void settle(sftp::SftpClient& client) {
    client.real_path("/").value();
    client.real_path("/").value();
}

// A server with a client that is ready.
class SftpServer {
  public:
    explicit SftpServer(const std::string& launcher = SftpServerProcess::plain)
        : SftpServer(std::make_unique<SftpServerProcess>(launcher)) {}

    SftpServerProcess& process;
    const std::shared_ptr<sftp::SftpClient> client;

  private:
    explicit SftpServer(std::unique_ptr<SftpServerProcess> stream)
        : process(*stream), client(start_sftp_client(std::move(stream))) {}
};

} // namespace velith::support
