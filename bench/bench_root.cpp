// bench_root TASK velith|peer: milliseconds for a task, without connecting.
//   down        200 MB as root through sudo; the peer is the same session as a user
//   elevate     becoming root where sudo asks; the peer runs the three commands through one ssh connection
//   tar         a tar.gz of 400 MB on the server; the peer is tar through ssh
//   zip, unzip  25,000 small files on this computer
#include "file_session.h"
#include "local_fs/archives.h"
#include "sftp/elevation/probe.h"
#include "utils/log.h"

#include <fstream>

using namespace velith;
using namespace velith::support;
using sftp::elevation::posix_quote;

namespace {

double timed(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return ms_since(start);
}

// One connection of ssh's, with a channel for each command.
class SharedSsh {
  public:
    explicit SharedSsh(const SshServer& server)
        : ssh_(ssh_command(server.port(), server.key_file()) + " -S " + server.key_file() + ".socket") {
        output_of(ssh_ + " -M -N -f >/dev/null 2>&1");
    }

    ~SharedSsh() { run(ssh_ + " -O exit"); }

    CommandEnd ask(const std::string& command, const std::string& input = "") const {
        return run(fmt::format("printf %s {} | {} {}", posix_quote(input), ssh_, posix_quote(command)));
    }

  private:
    std::string ssh_;
};

void become_root(FileSession& session) {
    if (!session.ask("sftp_enable_elevation", {{"password", "secret"}}).contains("elevatedVia"))
        throw std::runtime_error("sudo has refused");
}

double measure_here(const std::string& task, bool is_peer, const std::string& folder) {
    for (int i = 0; i < 25'000; ++i) {
        const auto inner = std::filesystem::path(folder) / "site" / std::to_string(i % 50);
        create_directories(inner);
        std::ofstream(inner / fmt::format("file-{}.txt", i)) << fmt::format("{:1024}", i);
    }
    const auto in_folder = [&](const std::string& line) { output_of("cd " + folder + " && " + line); };
    const auto packing = timed([&] {
        if (is_peer || task == "unzip")
            return in_folder("zip -qr site.zip site");
        local_fs::create_archive(folder, {"site"}, "site", "zip").value();
    });
    const auto unpacking = timed([&] {
        if (is_peer || task == "zip")
            return in_folder("unzip -q site.zip -d out");
        local_fs::extract_archive(folder + "/site.zip", folder + "/out").value();
    });
    in_folder("diff -rq site out/site");
    return task == "zip" ? packing : unpacking;
}

double measure_there(const std::string& task, bool is_peer, const std::string& folder) {
    const SshServer server;
    server.hide("doas");
    FileSession session(server.port(), server.key_file());
    const SharedSsh ssh(server);
    if (task == "elevate")
        return timed([&] {
            if (!is_peer)
                return become_root(session);
            ssh.ask("sh", sftp::elevation::probe_script());
            ssh.ask("sudo -n -- /usr/lib/openssh/sftp-server");
            if (ssh.ask("sudo -S -- /usr/lib/openssh/sftp-server", "secret\n").status != 0)
                throw std::runtime_error("sudo has refused");
        });

    output_of(fmt::format("head -c {}000000 /dev/urandom >{}/data", task == "tar" ? 400 : 200, folder));
    if (task == "down" && !is_peer)
        become_root(session);
    const auto time = timed([&] {
        if (task == "down") {
            session.ask("sftp_enqueue_download",
                        {{"remotePath", folder + "/data"}, {"localPath", folder + "/copy"}});
            session.await_transfers();
        } else if (is_peer) {
            ssh.ask("cd " + folder + " && tar -czf copy.tar.gz data");
        } else {
            session.ask("sftp_create_archive",
                        {{"baseDir", folder}, {"outputName", "copy"}, {"format", "tar.gz"}},
                        R"("sourceNames":["data"],)");
        }
    });
    // A run that was quick because it failed must not count.
    output_of(
        fmt::format("cd {} && {} | cmp data", folder, task == "tar" ? "tar -xOf copy.tar.gz" : "cat copy"));
    return time;
}

} // namespace

int main(int, char** arguments) {
    ::setenv("TMPDIR", "/dev/shm", 1); // the disk is not what is compared
    const std::string task = arguments[1];
    std::string result;
    try {
        const TemporaryFolder folder;
        permissions(folder.path(), std::filesystem::perms::all);
        const auto measure = task.ends_with("zip") ? measure_here : measure_there;
        result = std::to_string(measure(task, std::string_view(arguments[2]) == "peer", folder.path()));
    } catch (const std::exception& failure) { // so that no files stay in memory
        result = failure.what();
    }
    log::flush();
    std::puts(result.c_str());
    std::fflush(stdout);
    std::_Exit(0);
}
