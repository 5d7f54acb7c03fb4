#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"
#include "sftp/types/mode_change.h"

// Operations on one entry.
namespace velith::sftp {

// Creates an empty file, and fails if the name is taken.
Result<void, AppError> create_file(SftpClient& sftp, const std::string& path);
Result<void, AppError> create_directory(SftpClient& sftp, const std::string& path);
Result<void, AppError> rename_entry(SftpClient& sftp, const std::string& from, const std::string& to);
// Not those of a folder that was listed as a file.
Result<void, AppError> change_permissions(SftpClient& sftp, const std::string& path, ModeChange change,
                                          bool listed_as_file = false);

} // namespace velith::sftp
