#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"

namespace velith::sftp {

// Writes the text into a new file beside the old one, and then puts that in its place: nobody reads half of
// it, and no failure costs the original. Where the new file couldn't have the owner and group of the old one,
// the old one itself is written, if the user may. A link is replaced, not followed.
Result<void, AppError> write_remote_file(SftpClient& sftp, const std::string& path, std::string_view content);

// Gives a new file the name of the old one that it replaces. If that fails, the old one still has its name,
// and the new one stays where it is.
Result<void, AppError> put_in_place(SftpClient& sftp, const std::string& temporary, const std::string& path);

} // namespace velith::sftp
