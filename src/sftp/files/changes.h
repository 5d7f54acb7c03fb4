#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"

// Operations that take one request each.
namespace velith::sftp {

// Empty. One that exists is refused.
Result<void, AppError> create_file(SftpClient& sftp, const std::string& path);
Result<void, AppError> create_directory(SftpClient& sftp, const std::string& path);
Result<void, AppError> rename_entry(SftpClient& sftp, const std::string& from, const std::string& to);
// The nine bits alone: set-id and sticky bits are cleared.
Result<void, AppError> change_permissions(SftpClient& sftp, const std::string& path, std::uint32_t mode);

} // namespace velith::sftp
