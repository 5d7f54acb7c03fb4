#include "sftp/files/changes.h"

#include "sftp/files/failure.h"

namespace velith::sftp {

Result<void, AppError> create_file(SftpClient& sftp, const std::string& path) {
    TRY(step(sftp.open(path, OpenMode::create_new), "create_file", "Failed to create file"));
    log::debug("[SFTP] create_file: Successfully created file {}", path);
    return {};
}

Result<void, AppError> create_directory(SftpClient& sftp, const std::string& path) {
    TRY(step(sftp.make_dir(path), "mkdir", "Failed to create directory"));
    log::debug("[SFTP] mkdir: Successfully created directory {}", path);
    return {};
}

Result<void, AppError> rename_entry(SftpClient& sftp, const std::string& from, const std::string& to) {
    TRY(step(sftp.rename(from, to), "rename", "Failed to rename"));
    log::debug("[SFTP] rename: Successfully renamed {} → {}", from, to);
    return {};
}

Result<void, AppError> change_permissions(SftpClient& sftp, const std::string& path, std::uint32_t mode) {
    const auto present = TRY(step(sftp.stat(path), "chmod", "Failed to stat file"));
    const std::uint32_t permissions = (mode & ACCESSPERMS) | (present.permissions.value_or(0) & S_IFMT);
    TRY(step(sftp.set_stat(path, {.permissions = permissions}), "chmod", "Failed to set permissions"));
    log::debug("[SFTP] chmod: Successfully set permissions {:o} on {}", permissions, path);
    return {};
}

} // namespace velith::sftp
