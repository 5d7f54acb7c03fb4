#pragma once

#include "error/app_error.h"
#include "local_fs/stamp.h"
#include "sftp/client/sftp_error.h"
#include "sftp/paths/paths.h"
#include "utils/log.h"

namespace velith::sftp {

// Logs that a step of an operation has failed, and returns "{what}: {why}" as the error.
inline AppError failed_step(std::string_view operation, std::string_view what, std::string_view why) {
    log::error("[SFTP] {}: {}: {}", operation, what, why);
    return IoError::other(fmt::format("{}: {}", what, why));
}

// The value as it is, or what `reword` makes of the error.
template <class T, class Error, class Reword>
auto reworded(Result<T, Error> result, Reword reword) -> Result<T, std::invoke_result_t<Reword, Error&>> {
    if (!result)
        return Fail(reword(result.error()));
    if constexpr (std::is_void_v<T>)
        return {};
    else
        return std::move(*result);
}

// For a file that was to be replaced.
inline IoError changed_by_somebody(std::string_view how = local_fs::changed_meanwhile) {
    return {ESTALE, fmt::format("Failed to replace the old file: {}", how)};
}

inline bool is_changed_by_somebody(const AppError& error) {
    const auto* io = error.as<IoError>();
    return io && io->code == ESTALE;
}

inline AppError failed_step(std::string_view operation, std::string_view what, const SftpError& error) {
    auto failure = failed_step(operation, what, std::string_view(error.text));
    return error.kind == SftpError::Kind::outdated ? changed_by_somebody(error.text) : std::move(failure);
}

template <class T>
Result<T, AppError> step(Answer<T> answer, std::string_view operation, std::string_view what) {
    return reworded(std::move(answer),
                    [&](const SftpError& error) { return failed_step(operation, what, error); });
}

// Logs what the server has refused of a save that goes on without it.
inline void warn_of(const Answer<void>& answer, std::string_view what) {
    if (!answer)
        log::warn("[SFTP] write_file: could not {}: {}", what, answer.error().text);
}

// For a failure after which the old file may be half written: names the new one beside it, if that is whole.
// The reason comes last, where pages look for a lost connection.
inline AppError half_written(const AppError& error, std::string_view whole) {
    const auto copy =
        whole.empty() ? "" : fmt::format(" (all of its new content is beside it in {})", remote_name(whole));
    return IoError::other(fmt::format("Failed to write the whole file{}: {}", copy, error.detail()));
}

// The refusal to open anything but a file: opening a pipe stops a server for all later requests, and a device
// may never end.
inline AppError not_a_regular_file(const std::string& path) {
    return AppError::InvalidInput("Not a regular file: " + path);
}

} // namespace velith::sftp
