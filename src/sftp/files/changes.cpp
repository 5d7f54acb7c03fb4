#include "sftp/files/changes.h"

#include "sftp/files/failure.h"

namespace velith::sftp {

Result<void, AppError> create_file(SftpClient& sftp, const std::string& path) {
    const auto held = TRY(step(sftp.hold(path), "create_file", "Failed to create file"));
    TRY(step(sftp.open(held.path, OpenMode::create_new), "create_file", "Failed to create file"));
    log::debug("[SFTP] create_file: Successfully created file {}", path);
    return {};
}

Result<void, AppError> create_directory(SftpClient& sftp, const std::string& path) {
    const auto held = TRY(step(sftp.hold(path), "mkdir", "Failed to create directory"));
    TRY(step(sftp.make_dir(held.path), "mkdir", "Failed to create directory"));
    log::debug("[SFTP] mkdir: Successfully created directory {}", path);
    return {};
}

Result<void, AppError> rename_entry(SftpClient& sftp, const std::string& from, const std::string& to) {
    const auto source = TRY(step(sftp.hold(from), "rename", "Failed to rename"));
    const auto target = TRY(step(sftp.hold(to), "rename", "Failed to rename"));
    TRY(step(sftp.rename(source.path, target.path), "rename", "Failed to rename"));
    log::debug("[SFTP] rename: Successfully renamed {} → {}", from, to);
    return {};
}

Result<void, AppError> change_permissions(SftpClient& sftp, const std::string& path, ModeChange change) {
    constexpr std::string_view not_found = "Failed to stat file";
    std::optional held(TRY(step(sftp.hold(path), "chmod", not_found)));
    // The change goes to what a link leads to. Another account must not choose that.
    if (const auto own = sftp.lstat(held->path); own && own->is_link()) {
        const auto target = TRY(step(sftp.refusing_links()->follow(path), "chmod", not_found));
        held.emplace(TRY(step(sftp.hold(target), "chmod", not_found)));
    }
    const auto permissions_now = [&]() -> Result<std::uint32_t, AppError> {
        return TRY(step(sftp.stat(held->path), "chmod", not_found)).permissions.value_or(0);
    };
    const auto present = TRY(permissions_now());
    const auto permissions = change.applied_to(present) | (present & S_IFMT);
    TRY(step(sftp.set_stat(held->path, {.permissions = permissions}), "chmod", "Failed to set permissions"));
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
