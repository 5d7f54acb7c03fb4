#pragma once

#include "error/app_error.h"
#include "sftp/client/sftp_error.h"
#include "sftp/files/file_status.h"

namespace velith::sftp {

// The error with which a cancelled run ends.
IoError cancellation(std::string text);
bool is_cancelled_error(const AppError& error);
bool is_timed_out(const AppError& error);

// The transfer is an "upload" or a "download".
AppError through_link(std::string_view transfer, std::string_view link);

// Fails if the server gave no answer, so that nobody knows what is there.
Result<void, AppError> require_answer(const Found& found);

IoError as_io_error(const SftpError& error);

} // namespace velith::sftp
