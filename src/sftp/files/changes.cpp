#include "sftp/files/changes.h"

#include "sftp/files/failure.h"
#include "utils/file_lists.h"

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

Result<void, AppError> change_permissions(SftpClient& sftp, const std::string& path, ModeChange change,
                                          bool listed_as_file) {
    constexpr std::string_view not_found = "Failed to stat file";
    if (listed_as_file && TRY(step(sftp.lstat(path), "chmod", not_found)).is_dir())
        return Fail(IoError::other(std::string(became_folder)));
    const auto permissions_now = [&]() -> Result<std::uint32_t, AppError> {
        return TRY(step(sftp.stat(path), "chmod", not_found)).permissions.value_or(0);
    };
    const auto present = TRY(permissions_now());
    const auto permissions = change.applied_to(present) | (present & S_IFMT);
    TRY(step(sftp.set_stat(path, {.permissions = permissions}), "chmod", "Failed to set permissions"));
    // Where the user isn't in the file's group, Linux takes set-group-ID away and reports success.
    if (permissions & ModeChange::special)
        if (const auto lost = permissions & ModeChange::special & ~TRY(permissions_now()))
            return Fail(failed_step("chmod",
                                    "The permissions were changed, but the server has removed a special bit",
                                    lost & S_ISGID ? "set-group-ID needs a user who is in the file's group"
                                                   : "this user may not set it"));
    log::debug("[SFTP] chmod: Successfully set permissions {:o} on {}", permissions, path);
    return {};
}

} // namespace velith::sftp
