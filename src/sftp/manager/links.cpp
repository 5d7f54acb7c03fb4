#include "sftp/manager/links.h"

#include "sftp/files/failure.h"

namespace velith::sftp {

Result<std::string, AppError> without_link(StoredSftpSession& session, const std::string& path) {
    const auto sftp = session.active_sftp();
    const auto found = sftp->lstat(path);
    if (!found || !found->is_link())
        return path; // if there is no such file, reading it says so
    return reworded(sftp->follow(path),
                    [](const SftpError& error) -> AppError { return IoError::other(error.text); });
}

} // namespace velith::sftp
