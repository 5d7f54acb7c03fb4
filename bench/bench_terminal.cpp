// bench_terminal velith|ssh flood|echo|busy|memory
//   flood  milliseconds for 50 MB of coloured text
//   echo   microseconds until a key comes back, the median of 300
//   busy   the same while nine other terminals print without end
//   memory kilobytes that one more idle terminal takes
#include "shell/app_core.h"
#include "ssh_peers.h"

#include <algorithm>
#include <cstdio>
#include <semaphore>
#include <sys/socket.h>

using namespace velith;
using namespace velith::support;

namespace {

using Clock = std::chrono::steady_clock;

// Somebody who types and looks at what comes.
class Terminal {
  public:
    virtual ~Terminal() = default;
    virtual void type(const std::string& text) = 0;
    // Waits for more output; false at the end.
    virtual bool look() = 0;
};

// The page counts as having drawn what stands in its outbox, and says so as often as the real one.
class OwnTerminal : public Terminal {
  public:
    // Both listeners are in place before connect() starts a session, or its first output and an
    // early disconnect could go by unheard. Several ids share this one page, as several terminals
    // in one window do.
    OwnTerminal(ConnectingProgram& program, const std::vector<std::string>& ids)
        : program_(program), ids_(ids) {
        page_.outbox->begin_load(page_.load);
        auto& events = program_.app().core().events;
        for (const auto& id : ids_) {
            events.listen(page_, "ssh-data-" + id, "main", 1);
            events.listen(page_, "ssh-disconnected-" + id, "main", 1);
            program_.connect("host", id);
        }
        acknowledge();
    }

    // The command takes the text as JSON numbers, one for each character: "hi" becomes 104,105.
    // With several ids, all sessions get the same text.
    void type(const std::string& text) override {
        std::string bytes;
        for (const char c : text)
            bytes += (bytes.empty() ? "" : ",") + std::to_string(c);
        for (const auto& id : ids_)
            program_.call("ssh_send_data", R"({"sessionId":")" + id + R"(","data":[)" + bytes + "]}");
    }

    // Takes one script from the outbox, or sleeps until the outbox's callback releases the
    // semaphore. Releases are counted, so one that comes between the empty outbox and acquire()
    // still ends the wait. A release may also belong to a script that was taken already, hence the
    // loop.
    bool look() override {
        for (;;) {
            if (const auto script = page_.outbox->next_script()) {
                const auto text = script->view();
                page_.outbox->confirm(page_.load, text.size());
                unacknowledged_ += text.size();
                // Acknowledges once more than 65,536 bytes have come since the last time, or once
                // 16 ms have passed, whichever is first. A slow trickle is thus acknowledged by
                // time and a flood by size.
                if (unacknowledged_ > 64 * 1024 ||
                    Clock::now() > acknowledged_ + std::chrono::milliseconds(16))
                    acknowledge();
                // A session's end shows as the name of its ssh-disconnected event in the script.
                // The last 200 characters are searched, as going through megabytes of output would
                // count in the measured time. The min() keeps the start in range: 1000 characters
                // are searched from 800, and 50 from 0.
                return !text.substr(text.size() - std::min<std::size_t>(text.size(), 200))
                            .contains("ssh-disc");
            }
            woken_.acquire();
        }
    }

  private:
    void acknowledge() {
        for (const auto& id : ids_)
            program_.call("ssh_ack_output", R"({"sessionId":")" + id + R"(","bytes":0})");
        acknowledged_ = Clock::now();
        unacknowledged_ = 0;
    }

    ConnectingProgram& program_;
    std::vector<std::string> ids_;
    Clock::time_point acknowledged_;
    std::size_t unacknowledged_ = 0;
    // Stands before page_, whose outbox calls back into it: members go in reverse order, so the
    // page is gone first.
    std::counting_semaphore<> woken_{0};
    shell::Events::Page page_{std::make_shared<shell::Outbox>([this] { woken_.release(); }), 1};
};

// The ssh program as a child, with one socket pair as both its input and its output. What it
// prints is read and dropped, without any drawing.
class SshTerminal : public Terminal {
  public:
    explicit SshTerminal(const SshServer& server) {
        // Since its input is a socket and no terminal, ssh would not ask for a remote terminal by
        // itself; -tt forces one.
        const auto command = ssh_command(server.port(), server.key_file()) + " -tt";
        int ends[2];
        // With SOCK_CLOEXEC both ends close in the child at exec, while the copies that dup2 makes
        // on 0 and 1 lose the flag and stay. The parent's copy of the child's end closes with
        // `other` when the constructor returns. Were it left open, read() would never report the
        // end.
        socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
        socket_ = Descriptor(ends[0]);
        const Descriptor other(ends[1]);
        process_ = fork();
        if (process_ == 0) {
            dup2(ends[1], 0);
            dup2(ends[1], 1);
            execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
            // Reached if exec fails. It leaves without running the exit handlers that the child
            // has copied from the parent.
            std::_Exit(1);
        }
    }

    void type(const std::string& text) override { (void)!::write(socket_.get(), text.data(), text.size()); }

    // Both the end of the stream (0) and an error (-1) count as the end.
    bool look() override {
        static char buffer[256 * 1024];
        return ::read(socket_.get(), buffer, sizeof buffer) > 0;
    }

    pid_t process() const { return process_; }

  private:
    Descriptor socket_;
    pid_t process_;
};

// What nobody shares with a process.
double own_kilobytes(const std::string& process) {
    // A process that is gone, or whose report can't be read, counts as 0.
    const auto report = read_file("/proc/" + process + "/smaps_rollup").value_or("");
    double sum = 0;
    // Adds up rows such as "Private_Dirty:  120 kB", whose second word is the number. Pages shared
    // with other processes stand in other rows and are left out.
    for (const std::string_view row : text::split(report, '\n'))
        if (row.starts_with("Private_"))
            sum += std::stod(std::string(text::split_words(row)[1]));
    return sum;
}

class Bench {
  public:
    explicit Bench(bool is_own) : is_own_(is_own) {
        load_key_host(program_, "host", server_.port(), server_.key_file());
    }

    // Times from typing the command until the session ends, which "; exit" brings about once cat
    // is done. Writing the file and connecting come before the clock starts.
    double flood() {
        const TemporaryFolder folder;
        const auto file = (folder / "text").string();
        std::string text;
        for (int i = 0; text.size() < 50'000'000; ++i)
            text += fmt::format("\x1b[3{}m{:08} some coloured text that a program prints\x1b[0m\n", i % 8, i);
        (void)replace_file(file, text);
        // The session may log in as another user. The X lets everybody enter the folder without
        // making the text executable.
        output_of("chmod -R a+rX " + folder.path().string());
        const auto terminal = open({"s"});
        const auto start = Clock::now();
        terminal->type("cat " + file + "; exit\n");
        while (terminal->look()) {
        }
        return ms_since(start);
    }

    // What comes back is the remote terminal's own echo. No newline follows the keys, so cat gets
    // none of them, and 300 fit well into the line that the terminal holds back.
    double echo() {
        const auto terminal = open({"s"});
        terminal->type("cat\n");
        // All that it prints must be there for the one look, or each key would be taken for the one before.
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        terminal->look();
        std::vector<double> times;
        for (int i = 0; i < 300; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            const auto start = Clock::now();
            terminal->type("x");
            terminal->look();
            times.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
        }
        // Puts in place 150 what a full sort would put there, the upper of the two middle values.
        std::ranges::nth_element(times, times.begin() + 150);
        return times[150];
    }

    // One's own nine terminals share a page, while ssh gets nine processes. print() returns at
    // once, so the pause gives them time to connect and start printing before the tenth terminal
    // is measured.
    double busy() {
        if (is_own_)
            print({"1", "2", "3", "4", "5", "6", "7", "8", "9"}); // in one window
        for (int i = 0; !is_own_ && i < 9; ++i)
            print({});
        std::this_thread::sleep_for(std::chrono::seconds(2));
        return echo();
    }

    // For ssh this is the private memory of one process. One's own terminals live in this process,
    // so the growth over 20 more is divided: from 30,000 to 34,000 kilobytes makes 200 each. The
    // first ten take what is allocated once for all, and `terminals` keeps everything open until
    // the end.
    double memory() {
        if (!is_own_) {
            SshTerminal terminal(server_);
            terminal.look();
            return own_kilobytes(std::to_string(terminal.process()));
        }
        std::vector<std::unique_ptr<Terminal>> terminals;
        const auto open_some = [&](const std::string& name, int count) {
            for (int i = 0; i < count; ++i)
                terminals.push_back(open({name + std::to_string(i)}));
            return own_kilobytes("self");
        };
        const auto before = open_some("first", 10);
        return (open_some("more", 20) - before) / 20;
    }

  private:
    // With its prompt.
    std::unique_ptr<Terminal> open(const std::vector<std::string>& ids) {
        std::unique_ptr<Terminal> terminal;
        if (is_own_)
            terminal = std::make_unique<OwnTerminal>(program_, ids);
        else
            terminal = std::make_unique<SshTerminal>(server_);
        terminal->look();
        return terminal;
    }

    void print(const std::vector<std::string>& ids) {
        // The thread goes on reading, or the printing would stall. It is detached and uses this
        // Bench, which must therefore live until the process ends. The ids are copied because the
        // caller's list is gone by then.
        std::thread([this, ids] {
            const auto terminal = open(ids);
            // At one pace, or whoever reads faster would have more to bear.
            terminal->type("python3 -c 'import time\nwhile 1: print(\"some text that goes on\\n\" * 100, "
                           "flush=True), time.sleep(0.001)'\n");
            while (terminal->look()) {
            }
        }).detach();
    }

    bool is_own_;
    // By default sshd begins to turn away logins at random when ten are pending, and busy() opens
    // nine at nearly the same time.
    SshServer server_{"MaxStartups 100"};
    ConnectingProgram program_;
};

} // namespace

int main(int, char** arguments) {
    Bench bench(std::string(arguments[1]) == "velith");
    const std::map<std::string, double (Bench::*)()> kinds{
        {"flood", &Bench::flood}, {"echo", &Bench::echo}, {"busy", &Bench::busy}, {"memory", &Bench::memory}};
    // An unknown kind makes at() throw.
    std::printf("%f\n", (bench.*kinds.at(arguments[2]))());
    // _Exit doesn't write out what stdio still holds.
    std::fflush(stdout);
    std::_Exit(0); // nobody ends the terminals
}
