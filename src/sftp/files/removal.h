#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"

namespace velith::sftp {

// Refuses an empty path and the root folder.
Result<void, AppError> check_delete_path(std::string_view path);

// A folder goes with all that is in it, unless it was listed as a file; links are removed, never followed.
// The first failure ends it, and tells what is gone by then.
Result<void, AppError> delete_remote_path(SftpClient& sftp, std::string path, bool listed_as_file = false);

} // namespace velith::sftp
