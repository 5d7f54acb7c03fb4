#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"
#include "sftp/files/file_status.h"

namespace velith::sftp {

// Saves a text: see Target. A link is replaced, not followed. With `replaces`, only that text is lost. Gives
// the stamp of the new one.
Result<Stamp, AppError> write_remote_file(SftpClient& sftp, const std::string& path, std::string_view content,
                                          const std::optional<Stamp>& replaces = {});

} // namespace velith::sftp
