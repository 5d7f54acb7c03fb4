#include "utils/process.h"

#include "utils/descriptor.h"
#include "utils/descriptor_limit.h"
#include "utils/text.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <linux/close_range.h>
#include <sys/wait.h>
#include <unistd.h>

namespace velith {

static std::vector<std::string> own;

void set_own_variable(const std::string& name, const std::string& value) {
    if (std::getenv(name.c_str()))
        return;
    ::setenv(name.c_str(), value.c_str(), 1);
    own.push_back(name);
}

const std::vector<std::string>& own_variables() {
    return own;
}

std::vector<char*> given_environment() {
    std::vector<char*> variables;
    for (char** variable = environ; *variable; ++variable) {
        const std::string_view text = *variable;
        if (std::ranges::find(own, text.substr(0, text.find('='))) == own.end())
            variables.push_back(*variable);
    }
    variables.push_back(nullptr);
    return variables;
}

// Looks the program up in PATH, as a shell does.
static std::string find_program(const std::string& name) {
    const char* folders = std::getenv("PATH");
    if (name.contains('/') || !folders)
        return name;
    for (const auto folder : text::split(folders, ':')) {
        const auto path = std::filesystem::path(folder) / name;
        std::error_code unknown;
        if (std::filesystem::is_regular_file(path, unknown) && ::access(path.c_str(), X_OK) == 0)
            return path;
    }
    return name;
}

// Runs in the new child process and replaces it by the program. Until then the child may only make system
// calls: it shares our memory, in which other threads hold locks. Returns only when it fails, with the
// reason.
static int become(const ProcessStart& start, const char* program, char* const* words,
                  char* const* variables) {
    struct sigaction usual{};
    usual.sa_handler = SIG_DFL;
    for (int signal = 1; signal < NSIG; ++signal)
        ::sigaction(signal, &usual, nullptr);
    if (start.outputs) {
        const int nothing = ::open("/dev/null", O_RDONLY);
        if (nothing < 0 || ::dup2(nothing, STDIN_FILENO) < 0 ||
            ::dup2(start.outputs->output, STDOUT_FILENO) < 0 ||
            ::dup2(start.outputs->errors, STDERR_FILENO) < 0)
            return errno;
    }
    // Not every library opens its descriptors with close-on-exec.
    ::close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    if (!start.folder.empty() && ::chdir(start.folder.c_str()) != 0)
        return errno;
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    give_old_descriptor_limit(); // last: under the old limit the calls above might get no descriptor
    ::execve(program, words, variables);
    return errno;
}

Result<pid_t, IoError> start_process(const ProcessStart& start) {
    std::vector<char*> words;
    for (const auto& word : start.words) {
        if (word.contains('\0')) // the system would stop there, and start another program
            return Fail(IoError::from_code(EINVAL));
        words.push_back(const_cast<char*>(word.c_str()));
    }
    words.push_back(nullptr);
    auto variables = given_environment();
    std::erase_if(variables, [&](const char* variable) {
        return variable && std::string_view(variable).starts_with(start.without_variable + "=");
    });
    const auto program = find_program(start.words.front());

    // The child writes into this pipe why it couldn't start the program. When the program starts, the pipe
    // closes by itself.
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        return Fail(IoError::last());
    const Descriptor report(ends[0]);
    Descriptor its_end(ends[1]);
    sigset_t all, before;
    ::sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before); // no handler of ours may run in the child
    const pid_t process = ::vfork();
    if (process == 0) {
        const int failure = become(start, program.c_str(), words.data(), variables.data());
        [[maybe_unused]] const auto told = ::write(its_end.get(), &failure, sizeof failure);
        ::_exit(127);
    }
    const auto birth_failure = IoError::last();
    its_end.close();
    int failure = 0;
    const bool has_failed = process > 0 && ::read(report.get(), &failure, sizeof failure) == sizeof failure;
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (process < 0)
        return Fail(birth_failure);
    if (!has_failed)
        return process;
    (void)wait_for_process(process);
    return Fail(IoError::from_code(failure));
}

Result<int, IoError> wait_for_process(pid_t process) {
    int status = 0;
    while (::waitpid(process, &status, 0) < 0)
        if (errno != EINTR)
            return Fail(IoError::last());
    return status;
}

bool has_process_ended(pid_t process) {
    siginfo_t end{};
    return ::waitid(P_PID, static_cast<id_t>(process), &end, WEXITED | WNOHANG | WNOWAIT) < 0 ||
           end.si_pid != 0;
}

} // namespace velith
