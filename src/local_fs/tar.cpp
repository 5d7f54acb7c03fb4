/*
 * Builds the command line for the system's tar, and runs a program while catching both of its
 * outputs in memory. run_local_command() makes a pipe for each output, starts the program and
 * drains both pipes in one loop, since a program stops at a full pipe that nobody reads. However
 * the loop ends, the pipes are closed and the process is waited for. What happened is judged after
 * that: first the check, then the length, then the exit status.
 */
#include "local_fs/tar.h"

#include "utils/descriptor.h"
#include "utils/text.h"

#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

namespace velith::local_fs {

namespace {

// How much a program may print. For an archive of a few megabytes, tar can print gigabytes of names, which
// would use up the memory.
constexpr std::size_t most_output = 64 * 1024 * 1024;

class Output {
  public:
    // If the pipe can't be made, both ends stay empty, and run_local_command() sees that before it
    // starts anything. O_CLOEXEC keeps the ends out of other programs started meanwhile: one that
    // held the writing end would put off the end of the output.
    Output() {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) == 0) {
            own_end = Descriptor(ends[0]);
            its_end = Descriptor(ends[1]);
        }
    }

    // Reads once for each call, so that poll is asked again before the next read. An error other
    // than EINTR counts as the end of the output.
    void take() {
        char block[16384];
        const auto size = ::read(own_end.get(), block, sizeof block);
        if (size > 0)
            bytes.append(block, static_cast<std::size_t>(size));
        else if (size == 0 || errno != EINTR)
            own_end.close();
    }

    bool is_too_long() const { return bytes.size() > most_output; }

    Descriptor own_end;
    Descriptor its_end;
    std::string bytes;
};

// Reads both outputs to their ends, or until one is too long or the check fails.
Result<void, IoError> read(Output& output, Output& errors,
                           const std::function<Result<void, IoError>()>& check) {
    constexpr int check_interval = 50; // in milliseconds
    while ((output.own_end || errors.own_end) && !output.is_too_long() && !errors.is_too_long()) {
        pollfd polls[] = {{output.own_end.get(), POLLIN, 0}, {errors.own_end.get(), POLLIN, 0}};
        ::poll(polls, std::size(polls), check ? check_interval : -1);
        // Not just POLLIN counts: when the program has closed an empty pipe, POLLHUP can come
        // alone. take() must then read the end, or the loop would go round for ever.
        if (polls[0].revents)
            output.take();
        if (polls[1].revents)
            errors.take();
        if (check)
            TRY(check());
    }
    return {};
}

std::string describe(int status) {
    return WIFSIGNALED(status) ? fmt::format("signal {}", WTERMSIG(status))
                               : std::to_string(WEXITSTATUS(status));
}

} // namespace

Result<ProcessStart, AppError> tar_command() {
    // LC_ALL would go before LC_MESSAGES. What it says of letters stays, since names of files depend on that.
    std::vector<std::string> words{"/usr/bin/env", "-u", "LC_ALL", "LC_MESSAGES=C"};
    // LC_ALL=de_DE.UTF-8 becomes LC_CTYPE=de_DE.UTF-8. An empty LC_ALL counts as not set.
    if (const char* all = std::getenv("LC_ALL"); all && *all)
        words.push_back(std::string("LC_CTYPE=") + all);
    for (const auto* path : {"/usr/bin/tar", "/bin/tar"})
        if (std::error_code unknown; std::filesystem::is_regular_file(path, unknown)) {
            words.emplace_back(path);
            return ProcessStart{.words = std::move(words), .without_variable = "TAR_OPTIONS"};
        }
    return Fail(IoError{ENOENT, "tar was not found in the system directory"});
}

Result<std::string, AppError> run_local_command(ProcessStart command, std::string_view name,
                                                const std::function<Result<void, IoError>()>& check,
                                                const IsHarmless& is_harmless) {
    Output output, errors;
    command.outputs = {output.its_end.get(), errors.its_end.get()};
    const auto process = output.its_end && errors.its_end ? start_process(command) : Fail(IoError::last());
    if (!process)
        return Fail(IoError{process.error().code,
                            fmt::format("Failed to launch {}: {}", name, process.error().text)});
    // The program has its own copies. While these stay open, the pipes never come to their end.
    output.its_end.close();
    errors.its_end.close();
    const auto checked = read(output, errors, check);
    if (!checked)
        ::kill(*process, SIGKILL);
    output.own_end.close(); // a program that still writes fails by this and ends
    errors.own_end.close();
    const int status = TRY(wait_for_process(*process));
    // This goes before the status, which after the kill would only tell of signal 9.
    TRY(checked);
    if (output.is_too_long() || errors.is_too_long())
        return Fail(IoError::other(
            fmt::format("{} printed more than {} MiB and was stopped.", name, most_output / 1024 / 1024)));
    if (status == 0 || (is_harmless && WIFEXITED(status) &&
                        is_harmless(WEXITSTATUS(status), text::to_utf8(text::trim(errors.bytes)))))
        return text::to_utf8(output.bytes);
    // What the program wrote as errors goes first, then its normal output. The bare status is left
    // for a program that said nothing.
    for (const auto& bytes : {errors.bytes, output.bytes})
        if (const auto message = text::to_utf8(text::trim(bytes)); !message.empty())
            return Fail(IoError::other(message));
    return Fail(IoError::other(fmt::format("{} exited with status {}", name, describe(status))));
}

} // namespace velith::local_fs
