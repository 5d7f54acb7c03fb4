#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"
#include "sftp/types/session.h"

namespace velith::sftp {

inline constexpr std::chrono::seconds listing_time_limit{300};
// What the paths of all entries that are read together may take: a server can make up long names for folders
// with many entries, and each entry's path has them all.
inline constexpr std::size_t most_path_bytes = 64 * 1024 * 1024;

// The folder's entries as the server sent them. The label names the caller in the log. `is_cut` is that of
// SftpClient::read_dir().
Result<std::vector<DirEntry>, AppError> read_remote_dir(SftpClient& sftp, const std::string& path,
                                                        std::chrono::seconds limit, std::string_view label,
                                                        bool* is_cut = nullptr);

// The listing's path is the one that the server resolves `path` to. Folders come first, then files, each
// group sorted by its names in lower case.
Result<SftpDirListing, AppError> list_dir(SftpClient& sftp, const std::string& path);

// Follows links. Nothing only when the server says that there is none: after any other failure a file may be
// there, and must not be overwritten.
Result<std::optional<SftpFileEntry>, AppError> check_remote_exists(SftpClient& sftp, const std::string& path);

} // namespace velith::sftp
