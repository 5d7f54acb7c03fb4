#include "sftp/files/put_in_place.h"

#include "sftp/files/failure.h"

namespace velith::sftp {

namespace {

constexpr std::string_view operation = "write_file";

void put_back(SftpClient& sftp, const std::string& backup, const std::string& path) {
    if (const auto restored = sftp.rename(backup, path); !restored)
        log::error("[SFTP] write_file: could not restore the original file from its backup: {}",
                   restored.error().text);
}

// SFTP version 3 doesn't rename onto a name that is taken. Returns the original's new path, if there was one.
Result<std::optional<std::string>, AppError> move_aside(SftpClient& sftp, const std::string& path) {
    constexpr std::string_view failure = "Failed to move the original file aside";
    const auto present = sftp.lstat(path);
    if (!present)
        return std::nullopt;
    if (present->is_dir())
        return Fail(failed_step(operation, failure, "it is a folder"));
    const auto backup = remote_temp_path(path);
    const auto moved = sftp.rename(path, backup);
    // A server that is only slow still moves the file, so it is moved back.
    if (!moved && moved.error().kind == SftpError::Kind::timeout)
        put_back(sftp, backup, path);
    auto done = step(moved, operation, failure);
    if (!done && moved.error().is_refusal())
        return Fail(IoError{EBUSY, done.error().detail()});
    TRY(std::move(done));
    return backup;
}

} // namespace

Result<void, AppError> put_in_place(SftpClient& sftp, const std::string& temporary, const std::string& path) {
    constexpr std::string_view failure = "Failed to rename temp file to target";
    // Replaces the file in one step where the server can: if the connection is lost between the two renames
    // below, no file has the name.
    if (sftp.can_replace())
        if (const auto replaced = sftp.replace(temporary, path); replaced || !replaced.error().is_refusal())
            return step(replaced, operation, failure);
    const auto backup = TRY(move_aside(sftp, path));
    const auto placed = sftp.rename(temporary, path);
    if (backup && placed)
        warn_of(sftp.remove(*backup), "remove the previous version");
    else if (backup)
        put_back(sftp, *backup, path);
    return step(placed, operation, failure);
}

} // namespace velith::sftp
