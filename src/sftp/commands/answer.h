#pragma once

#include "error/app_error.h"
#include "sftp/files/failure.h"
#include "utils/log.h"

namespace velith::sftp {

// How the commands of file sessions fail: a line in the log ("sftp_mkdir failed for /a"), and for the page a
// phrase ("Failed to create directory"), both before the error's display text.
template <class T>
Result<T, std::string> answer(Result<T, AppError> result, std::string_view logged, std::string_view phrase) {
    return reworded(std::move(result), [&](const AppError& error) {
        const auto cause = error.display();
        log::error("[SFTP] Command: {}: {}", logged, cause);
        return std::string(phrase) + ": " + cause;
    });
}

} // namespace velith::sftp
