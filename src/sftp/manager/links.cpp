#include "sftp/manager/links.h"

#include "sftp/files/failure.h"

namespace velith::sftp {

Result<std::string, AppError> without_link(StoredSftpSession& session, const std::string& path,
                                           std::string_view operation) {
    const auto sftp = session.active_sftp();
    const auto found = sftp->lstat(path);
    if (!found || !found->is_link())
        return path; // if there is no such file, reading it says so
    const bool is_root = session.info.lock()->privilegeMode == SftpPrivilegeMode::Elevated;
    if (is_root && (!found->owner || found->owner->uid != 0))
        return Fail(AppError::InvalidInput(
            path + " is a link that belongs to another account. As root, open the file that it leads to."));
    return step(sftp->real_path(path), operation, "Failed to follow the link");
}

} // namespace velith::sftp
