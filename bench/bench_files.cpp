// bench_files velith|sftp TASK ROUNDTRIP [FILES]: milliseconds for a task on a server that is that many
// milliseconds away, without connecting.
//   down, up                one file of 200 MB; since velith reads an upload back, sftp fetches it again
//   folder_down, folder_up  so many files of 1 KiB in 20 folders
//   over                    so many files of 1 KiB up, one by one, over old ones of the same length
//   list, delete            one folder of so many files
//   list_idle, list_busy    velith alone: such a folder over 1 MB/s, without and with an upload
#include "file_session.h"
#include "long_line.h"
#include "utils/log.h"

#include <fstream>

using namespace velith;
using namespace velith::support;
using Path = std::filesystem::path;

namespace {

struct Task {
    std::string name;
    std::size_t files = 0;
    Path source; // made before the clock starts
    Path copy;
};

// The files of a list have no text.
void make_files(const Task& task, const Path& folder, std::string_view text) {
    const bool is_tree = task.name.starts_with("folder");
    for (std::size_t i = 0; i < task.files; ++i) {
        const auto within = is_tree ? folder / std::to_string(i % 20) : folder;
        create_directories(within);
        std::ofstream(within / fmt::format("file-{}.txt", i))
            << (text.empty() ? "" : fmt::format("{}{:1020}", text, i));
    }
}

void make_source(const Task& task) {
    if (task.name == "down" || task.name == "up")
        return void(output_of("head -c 200000000 /dev/urandom > " + task.source.native()));
    const bool has_text = task.name.starts_with("folder") || task.name == "over";
    make_files(task, task.source, has_text ? "new " : "");
    if (task.name == "over") {
        make_files(task, task.copy, "old ");
        output_of(fmt::format("touch -d 2020-01-01 {0}/* && chown -R 1000:1000 {0}", task.copy.native()));
    }
}

// A run that was quick because it failed must not count.
void check_result(const Task& task) {
    if (task.name == "delete")
        output_of(fmt::format("test -z \"$(ls -A {} 2>/dev/null)\"", task.source.native()));
    else if (!task.name.starts_with("list"))
        output_of(fmt::format("diff -rq {} {}", task.source.native(), task.copy.native()));
}

class Velith : FileSession {
  public:
    using FileSession::FileSession;

    double measure(const Task& task) {
        if (task.name == "list_busy") {
            const auto large = task.copy.native() + ".large";
            output_of("head -c 50000000 /dev/urandom > " + large);
            ask("sftp_enqueue_upload", {{"localPath", large}, {"remotePath", task.copy}});
            std::this_thread::sleep_for(std::chrono::seconds(3)); // until it has filled the line
        }
        std::vector<double> times(task.name.starts_with("list_") ? 9 : 1);
        for (auto& time : times) {
            const auto start = std::chrono::steady_clock::now();
            perform(task);
            time = ms_since(start);
        }
        if (task.name == "list_busy" && !unfinished_job())
            throw std::runtime_error("the upload has ended too soon");
        std::ranges::sort(times);
        return times[times.size() / 2];
    }

  private:
    void perform(const Task& task) {
        if (task.name.starts_with("list"))
            return (void)ask("sftp_list_dir", {{"path", task.source}});
        if (task.name == "delete")
            return (void)ask("sftp_delete", {{"path", task.source}});
        if (task.name == "over") {
            for (const auto& file : std::filesystem::directory_iterator(task.source))
                ask("sftp_enqueue_upload",
                    {{"localPath", file.path()}, {"remotePath", task.copy / file.path().filename()}},
                    R"("conflictPolicy":"overwrite",)");
            return await_transfers();
        }
        const bool is_upload = task.name.ends_with("up");
        ask(fmt::format("sftp_enqueue_{}{}", task.name.starts_with("folder") ? "directory_" : "",
                        is_upload ? "upload" : "download"),
            {{"localPath", is_upload ? task.source : task.copy},
             {"remotePath", is_upload ? task.copy : task.source}});
        await_transfers();
    }
};

double measure_sftp(int port, const std::string& key_file, const Task& task) {
    const std::map<std::string, std::string> scripts{
        {"down", "get {0} {1}"},
        {"up", "put {0} {1}\nget {1} {1}.back"},
        {"folder_down", "get -r {0} {1}"},
        {"folder_up", "put -r {0} {1}"},
        {"over", "put {0}/* {1}"},
        {"list", "ls -f {0}"},
        {"delete", "rm {0}/*"},
    };
    // It answers "lpwd" without the server, before the task and after it.
    const auto batch = task.copy.native() + ".batch";
    std::ofstream(batch) << "lpwd\n"
                         << fmt::format(fmt::runtime(scripts.at(task.name)), task.source.native(),
                                        task.copy.native())
                         << "\nlpwd\n";
    const auto command =
        fmt::format("exec sftp -q -b {} -F {} -P {} anna@127.0.0.1", batch, ssh_config(key_file), port);
    std::FILE* output = ::popen(command.c_str(), "re");
    const auto await_mark = [&] {
        for (char line[4096]; std::fgets(line, sizeof line, output);)
            if (std::string_view(line).starts_with("Local working directory"))
                return;
        throw std::runtime_error("sftp has failed");
    };
    await_mark();
    const auto start = std::chrono::steady_clock::now();
    await_mark();
    return ms_since(start);
}

double measure(const std::string& program, Task task, std::chrono::milliseconds round_trip) {
    const SshServer server;
    static const LongLine line(server.port(), round_trip / 2, task.name.starts_with("list_") ? 1e6 : 0);
    const int port = round_trip.count() > 0 ? line.port() : server.port();

    ::umask(0); // the server's user reads and writes the same folder
    const TemporaryFolder folder;
    permissions(folder.path(), std::filesystem::perms::all);
    task.source = folder / "source";
    task.copy = folder / "copy";
    make_source(task);
    const double time = program == "sftp" ? measure_sftp(port, server.key_file(), task)
                                          : Velith(port, server.key_file()).measure(task);
    check_result(task);
    return time;
}

} // namespace

int main(int count, char** arguments) {
    ::setenv("TMPDIR", "/dev/shm", 1); // the disk is not what is compared
    std::string result;
    try {
        result =
            std::to_string(measure(arguments[1], {arguments[2], count > 4 ? std::stoul(arguments[4]) : 0},
                                   std::chrono::milliseconds(std::stoi(arguments[3]))));
    } catch (const std::exception& failure) { // so that no files stay in memory
        result = failure.what();
    }
    log::flush();
    std::puts(result.c_str());
    std::fflush(stdout);
    std::_Exit(0); // nobody ends the line
}
