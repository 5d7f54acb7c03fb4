#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"

namespace velith::sftp {

// Gives a new file the name of the old one that it replaces. If that fails, the old one still has its name,
// and the new one stays where it is. The code EBUSY means that no other file can take the old one's place. So
// it is where a file is mounted, as /etc/hosts is in many containers.
Result<void, AppError> put_in_place(SftpClient& sftp, const std::string& temporary, const std::string& path);

} // namespace velith::sftp
