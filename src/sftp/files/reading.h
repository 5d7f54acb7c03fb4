#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"
#include "sftp/files/file_status.h"

// Reads whole files. Pipes, sockets and devices are refused unopened.
namespace velith::sftp {

// The file that a link leads to, or the path itself if it is no link. Whoever edits a link means that file,
// and saving would put another one in the link's place.
Result<std::string, AppError> without_link(SftpClient& sftp, const std::string& path);

// For the editor: text of at most 5 MiB.
Result<std::string, AppError> read_text_file(SftpClient& sftp, const std::string& path);

struct FileContent {
    Bytes bytes;
    Stamp stamp;
};

// The label names the caller in the log.
Result<FileContent, AppError> read_remote_file_capped(SftpClient& sftp, const std::string& path,
                                                      std::string_view label, std::uint64_t cap);

} // namespace velith::sftp
