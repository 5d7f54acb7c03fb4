#include "sftp/files/overwrite.h"

#include "sftp/files/failure.h"
#include "sftp/paths/paths.h"
#include "sftp/types/mode_change.h"
#include "utils/bytes.h"

namespace velith::sftp {

namespace {

constexpr std::string_view operation = "write_file";

void warn_of(const Answer<void>& answer, std::string_view what) {
    if (!answer)
        log::warn("[SFTP] write_file: could not {}: {}", what, answer.error().text);
}

// A file that can't be found is saved as a new one. After any other failure there may be one, and a private
// file must not come back with the server's default mode.
Answer<Attributes> attributes_to_keep(SftpClient& sftp, const std::string& path) {
    const auto found = sftp.stat(path);
    if (!found && found.error().is(StatusCode::no_such_file))
        return Attributes{};
    return found;
}

Result<void, AppError> write_content(RemoteFile& file, std::string_view content) {
    TRY(step(file.write_all(as_bytes(content)), operation, "Failed to write content"));
    return step(file.flush(), operation, "Failed to write content");
}

// The server may have made the new file in a group that must not read it, so it gets the old one's group
// before there is anything to read.
Result<void, AppError> fill(RemoteFile& file, std::string_view content, const Attributes& original) {
    const auto owned = original.owner ? file.set_stat({.owner = original.owner}) : Answer<void>();
    warn_of(owned, "restore the original owner");
    if (!owned && original.permissions)
        warn_of(file.set_stat({.permissions = *original.permissions & S_IRWXU}),
                "close the new file to others");
    return write_content(file, content);
}

// With set-id bits, a program runs as the file's owner. If that is somebody else now, the new file doesn't
// get them: the old one's owner could have set them for that, and could write a program into the file.
Result<void, AppError> finish(RemoteFile& file, const Attributes& original, bool has_its_owner) {
    if (original.permissions) {
        const auto permissions = *original.permissions & (has_its_owner ? ~0u : ~ModeChange::special);
        warn_of(file.set_stat({.permissions = permissions}), "restore the original mode");
    }
    return step(file.close(), operation, "Failed to close temp file");
}

// Whether the new file has the owner and group of the old one. Not if the server has refused to change them.
// Nothing if it doesn't tell.
std::optional<bool> has_owner_of(const Attributes& original, SftpClient& sftp, const std::string& path) {
    const auto made = original.owner ? sftp.lstat(path) : Answer<Attributes>(Attributes{});
    return made && made->owner ? std::optional(made->owner == original.owner) : std::nullopt;
}

// Both as far as the server tells.
bool has_same_owner(const Attributes& now, const Attributes& original) {
    return !now.owner || !original.owner || now.owner == original.owner;
}

bool has_same_readers(const Attributes& now, const Attributes& original) {
    const auto access = [](const Attributes& of) { return *of.permissions & ACCESSPERMS; };
    return has_same_owner(now, original) &&
           (!now.permissions || !original.permissions || access(now) == access(original));
}

// Writes into the old file itself, so that its owner, its group and with them its readers stay. False if the
// server doesn't let the user do that, or if another file has taken its place.
Result<bool, AppError> write_old_file(SftpClient& sftp, const std::string& path, const Attributes& original,
                                      std::string_view content) {
    const auto old = sftp.lstat(path);
    if (!old || !old->is_regular() || !has_same_readers(*old, original))
        return false;
    auto file = sftp.open(path, OpenMode::create_or_truncate);
    if (!file && file.error().is_refusal())
        return false;
    auto opened = TRY(step(std::move(file), operation, "Failed to write content"));
    // Whoever shares the folder could have put a file of their own there just now, to read a private text.
    // The mode doesn't count: some servers name another one for an open file, which is empty by now.
    if (const auto now = opened.stat(); now && !has_same_owner(*now, original))
        return Fail(failed_step(operation, "Failed to write content", "another file has taken its place"));
    TRY(write_content(opened, content));
    TRY(step(opened.close(), operation, "Failed to write content"));
    return true;
}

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
    // This is all that a server tells of a mounted file. Other refusals have words of their own: the file is
    // gone, or may not be moved.
    if (!done && moved.error().is(StatusCode::failure))
        return Fail(IoError{EBUSY, done.error().detail()});
    TRY(std::move(done));
    return backup;
}

} // namespace

bool stays_in_place(const AppError& error) {
    const auto* io = error.as<IoError>();
    return io && io->code == EBUSY;
}

AppError half_written(const AppError& error, const std::string& temporary) {
    return IoError::other(
        fmt::format("Failed to write the whole file (all of its new content is beside it in {}): {}",
                    remote_name(temporary), error.detail()));
}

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

Result<void, AppError> write_remote_file(SftpClient& client, const std::string& path,
                                         std::string_view content) {
    constexpr std::string_view not_created = "Failed to create temp file";
    const auto guarded = client.for_one_work();
    auto& sftp = *guarded;
    const auto original = TRY(step(attributes_to_keep(sftp, path), operation, not_created));
    // Emptying a file can't fail halfway. It is often a log that a program holds open: if a new file took its
    // place, the disk would stay full, and what the program logs from then on would be lost.
    if (content.empty() && TRY(write_old_file(sftp, path, original, content)))
        return {};
    // The new file is as private as the original from the start, and has no set-id bit while it is half
    // written.
    Attributes at_first;
    if (original.permissions)
        at_first.permissions = *original.permissions & ACCESSPERMS;
    const auto temporary = remote_temp_path(path);
    auto opened = sftp.open(temporary, OpenMode::create_new, at_first);
    // A server that is only slow still makes the file, so it is removed again.
    if (!opened && !opened.error().is_refusal())
        (void)sftp.remove(temporary);
    // Where the user may write the file but not its folder. For some folders of /proc, the server says that
    // the new file doesn't exist.
    const bool is_closed = !opened && (opened.error().is(StatusCode::permission_denied) ||
                                       opened.error().is(StatusCode::no_such_file));
    if (is_closed && TRY(write_old_file(sftp, path, original, content)))
        return {};
    std::optional file(TRY(step(std::move(opened), operation, not_created)));

    // The new file stays beside the old one until that is written.
    const auto write_itself = [&]() -> Result<bool, AppError> {
        const auto written = write_old_file(sftp, path, original, content);
        if (!written)
            return Fail(half_written(written.error(), temporary));
        if (*written) {
            file.reset();
            warn_of(sftp.remove(temporary), "remove the copy");
        }
        return *written;
    };
    auto saved = fill(*file, content, original);
    const auto has_its_owner = saved ? has_owner_of(original, sftp, temporary) : std::nullopt;
    if (has_its_owner == false && TRY(write_itself()))
        return {};
    if (saved)
        saved = finish(*file, original, has_its_owner == true);
    file.reset(); // some servers neither rename nor remove an open file
    if (saved)
        saved = put_in_place(sftp, temporary, path);
    if (!saved && stays_in_place(saved.error()) && TRY(write_itself()))
        return {};
    if (!saved)
        (void)sftp.remove(temporary);
    return saved;
}

} // namespace velith::sftp
