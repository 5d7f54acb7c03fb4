#pragma once

#include "error/app_error.h"
#include "sftp/client/sftp_error.h"
#include "utils/log.h"

namespace velith::sftp {

// A step of an operation has failed: "{what}: {why}" goes into the log and becomes the error.
inline AppError failed_step(std::string_view operation, std::string_view what, std::string_view why) {
    log::error("[SFTP] {}: {}: {}", operation, what, why);
    return IoError::other(fmt::format("{}: {}", what, why));
}

template <class T>
Result<T, AppError> step(Answer<T> answer, std::string_view operation, std::string_view what) {
    if (!answer)
        return Fail(failed_step(operation, what, answer.error().text));
    if constexpr (std::is_void_v<T>)
        return {};
    else
        return std::move(*answer);
}

} // namespace velith::sftp
