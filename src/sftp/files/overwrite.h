#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"

namespace velith::sftp {

// Saves a text: see Target. A link is replaced, not followed.
Result<void, AppError> write_remote_file(SftpClient& sftp, const std::string& path, std::string_view content);

} // namespace velith::sftp
