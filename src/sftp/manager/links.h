#pragma once

#include "sftp/manager/session.h"

namespace velith::sftp {

// The file that a link leads to, or the path itself if it is no link. Whoever edits a link means that file,
// and saving would put another one in the link's place.
Result<std::string, AppError> without_link(StoredSftpSession& session, const std::string& path);

} // namespace velith::sftp
