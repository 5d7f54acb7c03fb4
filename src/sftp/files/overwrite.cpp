#include "sftp/files/overwrite.h"

#include "sftp/files/failure.h"
#include "sftp/files/target.h"
#include "utils/bytes.h"

namespace velith::sftp {

namespace {

constexpr std::string_view operation = "write_file";

// Nothing if the name is free. After any other failure there may be a file, and a private one must not come
// back with the server's default mode.
Answer<std::optional<FileStatus>> find_old(SftpClient& sftp, const std::string& path) {
    auto found = sftp.lstat(path);
    const bool is_link = found && found->is_link();
    if (is_link) // the new file gets what the one behind the link has
        found = sftp.stat(path);
    if (!found && found.error().is(StatusCode::no_such_file))
        return is_link ? std::optional(FileStatus{.kind = FileStatus::Kind::link}) : std::nullopt;
    auto old = status_from(TRY(std::move(found)));
    if (is_link)
        old.kind = FileStatus::Kind::link;
    return old;
}

Result<bool, AppError> write(Target& target, std::string_view content) {
    TRY(step(target.write(as_bytes(content)), operation, "Failed to write content"));
    TRY(step(target.end(), operation, "Failed to write content"));
    TRY(step(target.closed(), operation, "Failed to close temp file"));
    return target.finish();
}

} // namespace

Result<Stamp, AppError> write_remote_file(SftpClient& client, const std::string& path,
                                          std::string_view content, const std::optional<Stamp>& replaces) {
    constexpr std::string_view not_created = "Failed to create temp file";
    const auto sftp = client.for_one_work();
    const auto old = TRY(step(find_old(*sftp, path), operation, not_created));
    Target::Wish wish{
        .path = path, .size = content.size(), .text = as_bytes(content), .old = old, .expected = replaces};
    if (replaces)
        wish.digest = *Stamp::of(as_bytes(content)).digest;
    auto target = TRY(step(Target::open(*sftp, std::move(wish)), operation, not_created));
    for (;;) {
        const auto is_done = write(target, content);
        if (is_done && *is_done)
            return target.text();
        if (is_done)
            continue;
        target.remove();
        if (!target.turn_to_old())
            return Fail(target.told(is_done.error()));
    }
}

} // namespace velith::sftp
