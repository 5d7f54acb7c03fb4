#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"

namespace velith::sftp {

// Writes the text into a new file beside the old one, and then puts that in its place: nobody reads half of
// it, and no failure costs the original. Where the new file couldn't have the owner and group of the old one,
// or couldn't take its place, the old one itself is written, if the user may. A link is replaced, not
// followed.
Result<void, AppError> write_remote_file(SftpClient& sftp, const std::string& path, std::string_view content);

// Gives a new file the name of the old one that it replaces. If that fails, the old one still has its name,
// and the new one stays where it is.
Result<void, AppError> put_in_place(SftpClient& sftp, const std::string& temporary, const std::string& path);

// Whether put_in_place has failed because the server lets no other file take the old one's place. So it is
// where a file is mounted, as /etc/hosts is in many containers. Then only the old file itself can be written.
bool stays_in_place(const AppError& error);

// For a failure after which the old file may be half written: names the new one beside it, which is whole.
// The reason comes last, where pages look for a lost connection.
AppError half_written(const AppError& error, const std::string& temporary);

} // namespace velith::sftp
