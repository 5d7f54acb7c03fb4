#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"

namespace velith::sftp {

// Written beside the file, then put in its place: nobody reads half of it, and no failure costs the original.
// Mode and owner stay as far as the server allows. A link is replaced, not followed.
Result<void, AppError> write_remote_file(SftpClient& sftp, const std::string& path, std::string_view content);

} // namespace velith::sftp
