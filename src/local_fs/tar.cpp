#include "local_fs/tar.h"

#include "utils/descriptor.h"
#include "utils/text.h"

#include <algorithm>
#include <fcntl.h>
#include <fmt/format.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

namespace velith::local_fs {

namespace {

// What a program writes here waits in memory, however much it is: nobody has to read along.
Descriptor make_output() {
    return Descriptor(::memfd_create("output", MFD_CLOEXEC));
}

std::string content(const Descriptor& output) {
    std::string text;
    char block[16384];
    off_t place = 0;
    for (ssize_t size; (size = ::pread(output.get(), block, sizeof block, place)) > 0; place += size)
        text.append(block, static_cast<std::size_t>(size));
    return text::to_utf8(text);
}

// The user's defaults for tar could add any option.
std::vector<char*> environment() {
    std::vector<char*> variables;
    for (char** variable = environ; *variable; ++variable)
        if (!std::string_view(*variable).starts_with("TAR_OPTIONS="))
            variables.push_back(*variable);
    variables.push_back(nullptr);
    return variables;
}

// Gives the error's number.
int start(const LocalCommand& command, int output, int errors, pid_t& process) {
    std::vector<char*> words;
    for (const auto& word : command.words)
        words.push_back(const_cast<char*>(word.c_str()));
    words.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    ::posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    ::posix_spawn_file_actions_adddup2(&actions, errors, STDERR_FILENO);
    if (!command.folder.empty())
        ::posix_spawn_file_actions_addchdir_np(&actions, command.folder.c_str());
    const int failed =
        ::posix_spawn(&process, words.front(), &actions, nullptr, words.data(), environment().data());
    ::posix_spawn_file_actions_destroy(&actions);
    return failed;
}

std::string describe(int status) {
    return WIFSIGNALED(status) ? fmt::format("signal {}", WTERMSIG(status))
                               : std::to_string(WEXITSTATUS(status));
}

} // namespace

Result<LocalCommand, AppError> tar_command() {
    for (const auto* path : {"/usr/bin/tar", "/bin/tar"})
        if (std::error_code unknown; std::filesystem::is_regular_file(path, unknown))
            return LocalCommand{{path}};
    return Fail(IoError{ENOENT, "tar was not found in the system directory"});
}

Result<std::string, AppError> run_local_command(const LocalCommand& command, std::string_view name) {
    const auto output = make_output();
    const auto errors = make_output();
    pid_t process = 0;
    const int failed = output && errors ? start(command, output.get(), errors.get(), process) : errno;
    if (failed)
        return Fail(
            IoError{failed, fmt::format("Failed to launch {}: {}", name, IoError::from_code(failed).text)});
    int status = 0;
    while (::waitpid(process, &status, 0) < 0)
        if (errno != EINTR)
            return Fail(IoError::last());
    auto written = content(output);
    if (status == 0)
        return written;
    for (const auto& text : {content(errors), written})
        if (const auto message = text::trim(text); !message.empty())
            return Fail(IoError::other(std::string(message)));
    return Fail(IoError::other(fmt::format("{} exited with status {}", name, describe(status))));
}

std::string_view tar_compression(std::string_view kind) {
    return kind.ends_with("gz") ? "z" : kind.ends_with("bz2") ? "j" : kind.ends_with("xz") ? "J" : "";
}

} // namespace velith::local_fs
