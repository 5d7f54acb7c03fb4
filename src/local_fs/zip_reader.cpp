/*
 * Lists and unpacks ZIP archives by way of ZipArchive. Both entry points open the archive and walk
 * its members in order: listing only tidies and counts the names, while extraction turns each name
 * into a path below the target folder and streams the bytes into a file there. One byte budget
 * spans the whole extraction. extract_zip keeps it, extract_member hands it down, and copy stops
 * once it is passed. The first member that fails ends the walk.
 */
#include "local_fs/zip_reader.h"

#include "local_fs/paths.h"
#include "local_fs/zip_archive.h"
#include "utils/descriptor.h"
#include "utils/files.h"
#include "utils/free_space.h"
#include "utils/text.h"

#include <algorithm>
#include <fcntl.h>
#include <fmt/format.h>
#include <memory>
#include <optional>
#include <sys/stat.h>

namespace velith::local_fs {

namespace {

constexpr std::size_t most_members = 100'000;

// A member's path within the target folder. Nothing when the member's name leads out of that folder.
std::optional<std::filesystem::path> inner_path(std::string name) {
    // A "\" counts as a separator too, so "..\x" is judged like "../x".
    std::ranges::replace(name, '\\', '/');
    if (name.starts_with('/') || (name.size() > 1 && text::is_letter(name[0]) && name[1] == ':'))
        return std::nullopt;
    std::vector<std::string_view> parts;
    for (const auto part : text::split(name, '/')) {
        // A ".." may only take back a folder that the same name went into. "a/../b" gives "b", but
        // in "a/../../b" the second ".." finds no parts left and the name is refused.
        if (part == ".." && parts.empty())
            return std::nullopt;
        if (part == "..")
            parts.pop_back();
        else if (!part.empty() && part != ".")
            parts.push_back(part);
    }
    std::filesystem::path path;
    for (const auto part : parts)
        path /= part;
    // Empty for a name such as "./", which then stands for the target folder itself.
    return path;
}

Result<void, AppError> as_app_error(Result<void, IoError> result) {
    TRY(result);
    return {};
}

// Copies at most one byte more than `left`, which tells the caller that the member is too large.
Result<std::uint64_t, AppError> copy(ZipArchive& archive, const ZipMember& member, int file,
                                     std::uint64_t left, const DiskReserve& disk) {
    // The free space is asked for about once per MiB, not for each piece.
    constexpr std::uint64_t check_interval = 1 << 20;
    std::uint64_t copied = 0, next_check = check_interval;
    TRY(archive.unpack(member, [&](std::string_view bytes) -> Result<bool, AppError> {
        if (copied >= next_check) {
            TRY(disk.check());
            next_check = copied + check_interval;
        }
        // With 10 bytes left and 8 copied, at most 3 pass: 11 in all, and the last line then gives
        // false. Until then `copied` is at most `left`, so the difference can't wrap.
        bytes = bytes.substr(0, left - copied + 1);
        TRY(write_all(file, bytes));
        copied += bytes.size();
        return copied <= left;
    }));
    return copied;
}

Result<std::uint64_t, Refusal> extract_member(ZipArchive& archive, const ZipMember& member,
                                              const std::filesystem::path& folder, std::uint64_t left,
                                              const DiskReserve& disk) {
    const auto& name = member.name;
    const auto mode = member.mode;
    if (mode && S_ISLNK(*mode))
        return Fail(Refusal("Symbolic links in ZIP archives are not supported yet."));
    const auto inner = inner_path(name);
    if (!inner)
        return Fail(AppError::InvalidInput("Archive contains an unsafe path: " + name));
    const auto path = folder / *inner;
    TRY(as_app_error(disk.check())); // one name can stand for two thousand folders
    if (name.ends_with('/') || name.ends_with('\\')) {
        TRY(as_app_error(create_folders(path)));
        return 0;
    }
    TRY(as_app_error(create_parents(path)));
    // A file that is already there is emptied, so the later of two members with one name wins. A
    // link as the last part of the path makes the open fail.
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0666));
    if (!file)
        return Fail(AppError(IoError::last()));
    const auto copied = TRY(copy(archive, member, file.get(), left, disk));
    // Only the nine permission bits are taken over, so no set-user-ID bit gets out of an archive.
    if (copied <= left && mode && ::fchmod(file.get(), *mode & 0777) < 0)
        return Fail(AppError(IoError::last()));
    // Comes after the last write, which would set the time anew.
    if (member.modified)
        (void)set_modified(file.get(), *member.modified); // not every drive can keep it
    TRY(as_app_error(close_written(std::move(file))));
    return copied;
}

} // namespace

Result<std::vector<archive_utils::ArchiveContentEntry>, AppError>
list_zip(const std::filesystem::path& path) {
    const auto archive = TRY(ZipArchive::open(path));
    std::vector<archive_utils::ArchiveContentEntry> entries;
    std::uint64_t folders = 0;
    for (const auto& member : archive.members()) {
        std::string name(text::trim(member.name));
        std::ranges::replace(name, '\\', '/');
        // Each separator counts as a folder: "a/b/c" adds 2 to the sum.
        TRY(archive_utils::check_listing_size(archive.members().size(),
                                              folders += std::ranges::count(name, '/')));
        if (!name.empty())
            entries.push_back({name, name.ends_with('/'), member.size});
    }
    return entries;
}

Result<void, Refusal> extract_zip(const std::filesystem::path& path, const std::filesystem::path& folder,
                                  std::uint64_t most_bytes) {
    auto archive = TRY(ZipArchive::open(path));
    const auto count = archive.members().size();
    // Checked before anything is written.
    if (count > most_members)
        return Fail(AppError::InvalidInput(
            fmt::format("Archive has {} entries; at most {} are supported.", count, most_members)));
    const DiskReserve disk(folder);
    std::uint64_t left = most_bytes;
    for (const auto& member : archive.members()) {
        const auto copied = TRY(extract_member(archive, member, folder, left, disk));
        // Must precede the subtraction, which would wrap when `copied` is `left` + 1.
        if (copied > left)
            return Fail(AppError::InvalidInput(
                fmt::format("Archive expands to more than {} bytes; extraction stopped.", most_bytes)));
        left -= copied;
    }
    return {};
}

} // namespace velith::local_fs
