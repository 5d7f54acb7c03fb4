#include "utils/process.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <spawn.h>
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

    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    if (start.outputs) {
        ::posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
        ::posix_spawn_file_actions_adddup2(&actions, start.outputs->output, STDOUT_FILENO);
        ::posix_spawn_file_actions_adddup2(&actions, start.outputs->errors, STDERR_FILENO);
    }
    // Not every library opens its descriptors with close-on-exec.
    ::posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    if (!start.folder.empty())
        ::posix_spawn_file_actions_addchdir_np(&actions, start.folder.c_str());

    sigset_t all, none;
    ::sigfillset(&all);
    ::sigemptyset(&none);
    posix_spawnattr_t attributes;
    ::posix_spawnattr_init(&attributes);
    ::posix_spawnattr_setsigdefault(&attributes, &all);
    ::posix_spawnattr_setsigmask(&attributes, &none);
    ::posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);

    pid_t process = 0;
    const int failure =
        ::posix_spawnp(&process, words.front(), &actions, &attributes, words.data(), variables.data());
    ::posix_spawnattr_destroy(&attributes);
    ::posix_spawn_file_actions_destroy(&actions);
    if (failure)
        return Fail(IoError::from_code(failure));
    return process;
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
