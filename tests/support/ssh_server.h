#pragma once

#include "support/comes_true.h"
#include "support/command.h"
#include "support/sockets.h"
#include "support/temporary_folder.h"
#include "utils/files.h"
#include "utils/text.h"

#include <csignal>
#include <fmt/format.h>
#include <spawn.h>
#include <string>
#include <thread>
#include <unistd.h>

namespace velith::support {

// An sshd on the loopback address with keys and accounts of its own: root and "anna" have the password
// "secret", the key in key_file() and an empty home; anna may use sudo with her password. Nothing changes
// outside its folder. Only root can start one.
class SshServer {
  public:
    enum Program { openssh, dropbear };

    // Further lines of its configuration, which go before its own.
    explicit SshServer(const std::string& config = "", Program program = openssh) : program_(program) {
        output_of(fmt::format("cd {} && ssh-keygen -q -t ed25519 -N '' -C '' -f host_key &&"
                              "ssh-keygen -q -t ed25519 -N '' -C '' -f user_key && mkdir pam.d",
                              folder_.path().string()));
        // Not of this computer: sshd keeps signals from root's processes.
        const std::string password = "$6$rounds=1000$velith$cy0SK8HGIWx2qH24uNBpO/TfEJbKurErcTyeElt/"
                                     "hq1oAGYJZtYfGj3dODx3EY9rccYAv.rbhInPb5G70zL6D.";
        write("passwd", "root:x:0:0::/root:/bin/bash\nanna:x:1000:1000::/home/anna:/bin/bash\n"
                        "sshd:x:101:65534::/run/sshd:/usr/sbin/nologin\n");
        write("shadow", fmt::format("root:{0}:19000::::::\nanna:{0}:19000::::::\n", password));
        write("pam.d/sshd", "auth required pam_unix.so nodelay\naccount required pam_unix.so\n"
                            "session required pam_permit.so\npassword required pam_deny.so\n");
        write("pam.d/sudo", read("pam.d/sshd"));
        write("pam.d/doas", read("pam.d/sshd"));
        write("sudoers", sudoers("ALL"));
        do {
            port_ = free_port();
            write("config", fmt::format("{1}\n"
                                        "Port {2}\n"
                                        "ListenAddress 127.0.0.1\n"
                                        "HostKey {0}/host_key\n"
                                        "AuthorizedKeysFile {0}/user_key.pub\n"
                                        "StrictModes no\n"
                                        "PidFile none\n"
                                        "UsePAM yes\n"
                                        "PermitRootLogin yes\n"
                                        "PrintMotd no\n"
                                        "PrintLastLog no\n"
                                        "{3}\n",
                                        folder_.path().string(), config, port_,
                                        config.contains("Subsystem") ? "" : "Subsystem sftp internal-sftp"));
        } while (!start()); // somebody else was faster
    }

    ~SshServer() { kill(); }

    int port() const { return port_; }

    std::string key_file() const { return folder_ / "user_key"; }

    // As it presents it: algorithm and Base64.
    std::string host_key() const {
        const auto line = read("host_key.pub");
        return line.substr(0, line.find_last_not_of(" \n") + 1);
    }

    std::string log() const { return read("log"); }

    // Waits until the text stands in the log.
    bool logs(std::string_view text) const {
        return comes_true([&] { return log().contains(text); });
    }

    // Ends it with all its connections, without a word to anybody.
    void kill() {
        if (process_ <= 0)
            return;
        ::kill(process_, SIGKILL);
        ::waitpid(std::exchange(process_, 0), nullptr, 0);
    }

    // After kill(): the same one again, or one that presents a new key.
    void restart(bool with_new_key = false) {
        if (with_new_key)
            output_of(fmt::format("cd {} && rm host_key && ssh-keygen -q -t ed25519 -N '' -C '' -f host_key",
                                  folder_.path().string()));
        const auto starts = [this] {
            write("log", "");
            return start();
        };
        if (!comes_true(starts)) // the old one lets its port go a moment after it was killed
            throw std::runtime_error("sshd's port was taken");
    }

    // How many it serves now.
    std::size_t connections() const {
        const auto children = [](const std::string& process) {
            const auto list = read_file(fmt::format("/proc/{0}/task/{0}/children", process)).value_or("");
            return text::split_words(list).size();
        };
        const auto sshd = read_file(fmt::format("/proc/{0}/task/{0}/children", process_)).value_or("");
        return children(std::string(text::trim(sshd)));
    }

    // What a script prints that root runs among the server's mounts. It has to succeed. Without --root it
    // would leave a chroot that the tests run in, and write to the computer around it.
    std::string as_root(const std::string& script) const {
        std::string quoted;
        for (const char c : script)
            quoted += c == '\'' ? "'\\''" : std::string(1, c);
        return output_of(fmt::format("nsenter --mount --root --target {} sh -ec '{}'", process_, quoted));
    }

    // What anna may run, in the words of sudoers: "NOPASSWD: ALL", or "/bin/true" for nothing of use.
    void allow_sudo(const std::string& commands) const {
        as_root("cat >/etc/sudoers <<END\n" + sudoers(commands) + "END");
    }

    // Such as "permit nopass anna".
    void allow_doas(const std::string& rule) const { as_root("echo '" + rule + "' >/etc/doas.conf"); }

    // Makes it a host that lacks these programs, also for what sudo starts.
    void hide(const std::string& programs) const {
        as_root("for name in " + programs +
                "; do while path=$(command -v $name) && [ -f $path ]; do mount --bind /dev/null $path; "
                "hash -r; done; done");
    }

    // How many of its processes have a name that the pattern matches.
    int processes(const std::string& pattern) const {
        return std::stoi(
            run(fmt::format("pgrep -c --ns {} --nslist mnt -x '{}' 2>&-", process_, pattern)).output);
    }

  private:
    // As on Debian, but sudo forgets a password at once: each test sees it ask.
    static std::string sudoers(const std::string& commands) {
        return "Defaults env_reset, use_pty, !lecture, !fqdn, !mail_no_user, timestamp_timeout=0\n"
               "Defaults secure_path=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin\n"
               "anna ALL=(ALL) " +
               commands + "\n";
    }

    // Processes and mounts of its own: they go with it. Its accounts are files in an /etc of its own, since a
    // mount over a single file ends when this computer replaces that file, as each new account there does.
    bool start() {
        const auto script = fmt::format(
            "umask 022 && cd {} && chmod 755 . && chmod 644 passwd config user_key.pub && "
            "for folder in /run /root /home /var/log; do mount -t tmpfs none $folder || exit; done && "
            "mkdir /run/etc && mount --rbind /etc /run/etc && mount -o remount,bind,ro /run/etc && "
            "mount -t tmpfs -o mode=755 none /etc && ln -s /run/etc/* /etc && "
            "for file in passwd shadow sudoers pam.d; do rm -f /etc/$file && cp -a $file /etc || exit; done "
            "&& "
            "mkdir /run/sshd && install -d -o anna -g 1000 /home/anna && {{ {}; }} >log 2>&1",
            folder_.path().string(), program_ == openssh ? openssh_command : dropbear_command());
        // It dies with the test, whatever the test dies of.
        const char* const command[] = {"setpriv", "--pdeathsig",  "KILL", "unshare", "--mount",      "--pid",
                                       "--fork",  "--kill-child", "sh",   "-c",      script.c_str(), nullptr};
        if (::posix_spawnp(&process_, command[0], nullptr, nullptr, const_cast<char* const*>(command),
                           environ) != 0)
            throw std::runtime_error("sshd can't be started");
        while (!log().contains(program_ == openssh ? "Server listening" : "Not backgrounding")) {
            if (::waitpid(process_, nullptr, WNOHANG) == process_) {
                process_ = 0;
                if (!log().contains("Address already in use"))
                    throw std::runtime_error("sshd did not start: " + log());
                return false;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return true;
    }

    // Since its version 9.8 sshd turns an address away that has often failed to log in. Earlier ones don't
    // know the option against it.
    static constexpr char openssh_command[] =
        "sshd='/usr/sbin/sshd -f config -o PerSourcePenalties=no'; $sshd -t 2>/dev/null || "
        "sshd='/usr/sbin/sshd -f config'; exec $sshd -D -e";

    // It reads authorized keys in homes only.
    std::string dropbear_command() const {
        return fmt::format("install -D -o anna -m 600 user_key.pub /home/anna/.ssh/authorized_keys && "
                           "chown anna /home/anna/.ssh && dropbearkey -t ed25519 -f dropbear_key; "
                           "exec /usr/sbin/dropbear -F -E -r dropbear_key -p 127.0.0.1:{}",
                           port_);
    }

    void write(const std::string& name, const std::string& content) const {
        if (!replace_file(folder_ / name, content))
            throw std::runtime_error("no file " + name);
    }

    std::string read(const std::string& name) const { return read_file(folder_ / name).value_or(""); }

    Program program_;
    TemporaryFolder folder_;
    int port_ = 0;
    pid_t process_ = 0;
};

} // namespace velith::support
