/*
 * Reads folders and single paths for the file pane. Each request is normalized as text first;
 * listing and canonicalizing then follow links through resolve(), while get_path_info looks at the
 * entry itself. A listing reads one folder stream, turns each status into an entry and sorts at
 * the end. Failures are worded with the path as the caller wrote it, not with the resolved one.
 */
#include "local_fs/listing.h"

#include "local_fs/paths.h"
#include "utils/file_lists.h"
#include "utils/log.h"
#include "utils/text.h"

#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>

namespace velith::local_fs {

namespace {

// Expects a status taken without following links; otherwise `isLink` could not be set and a link
// to a folder would pass for a folder.
LocalFileEntry describe(const std::filesystem::path& folder, const char* name, const struct stat& status) {
    LocalFileEntry entry;
    entry.name = text::to_utf8(name);
    // The folder is the resolved one, so entries listed through a link carry the path of its
    // target.
    entry.path = text::to_utf8((folder / name).native());
    entry.isDir = S_ISDIR(status.st_mode);
    if (!entry.isDir)
        entry.size = static_cast<std::uint64_t>(status.st_size);
    // The field is unsigned, so a time before 1970 is left absent: -1 would turn into
    // 18446744073709551615.
    if (status.st_mtim.tv_sec >= 0)
        entry.modified = static_cast<std::uint64_t>(status.st_mtim.tv_sec);
    entry.isHidden = *name == '.';
    entry.permissions = format_permissions_unix(status.st_mode);
    if (S_ISLNK(status.st_mode))
        entry.isLink = true;
    return entry;
}

} // namespace

Result<std::vector<LocalFileEntry>, std::string> list_dir(const std::string& path) {
    log::debug("[LocalFS] local_list_dir: Listing directory: {}", path);
    const auto normal = normalize_path_lexical(path);
    const auto resolved = resolve(normal);
    if (!resolved) {
        log::error("[LocalFS] local_list_dir: Canonicalize failed for {:?}: {}", normal.native(),
                   resolved.error().text);
        return Fail(worded(resolved.error(), path, "Directory not found", "Failed to resolve directory"));
    }
    log::debug("[LocalFS] local_list_dir: Resolved path: {}", resolved->native());
    // The deleter closes the stream on every return below.
    const std::unique_ptr<DIR, decltype([](DIR* folder) { ::closedir(folder); })> folder(
        ::opendir(resolved->c_str()));
    if (!folder) {
        const auto error = IoError::last();
        log::error("[LocalFS] local_list_dir: Failed to read directory: {}", error.text);
        return Fail(worded(error, path, "Directory not found", "Failed to read directory"));
    }
    std::vector<LocalFileEntry> entries;
    // errno is cleared before each readdir(), because the status call or the logging of the last
    // round may have set it, and the end of the folder would then look like a failure.
    while (errno = 0, true) {
        const auto* next = ::readdir(folder.get());
        if (!next && errno != 0) {
            const auto error = IoError::last();
            log::error("[LocalFS] local_list_dir: Failed to read a directory entry: {}", error.text);
            return Fail("Failed to read directory entry: " + error.text);
        }
        if (!next)
            break;
        const std::string_view name = next->d_name;
        struct stat status;
        if (name == "." || name == "..")
            continue;
        // Checked before adding, so a folder with exactly `most_listed_entries` still lists. One
        // more entry fails the whole request instead of giving a shortened list.
        if (entries.size() == most_listed_entries)
            return Fail(too_large_to_list(path));
        // An entry can vanish between being read and being looked up. It is then left out with a
        // warning, and the rest is still listed. Since links aren't followed, a link whose target
        // is missing is listed too.
        if (::fstatat(::dirfd(folder.get()), next->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
            entries.push_back(describe(*resolved, next->d_name, status));
        else
            log::warn("[LocalFS] local_list_dir: Failed to read metadata: {}", IoError::last().text);
    }
    log::debug("[LocalFS] local_list_dir: Returning {} entries for {}", entries.size(), path);
    return folders_first(std::move(entries));
}

Result<LocalPathInfo, std::string> get_path_info(const std::string& path) {
    log::debug("[LocalFS] local_get_path_info: Inspecting path: {}", path);
    const auto normal = normalize_path_lexical(path);
    // Not resolved first, as that would replace a link by its target and `isSymlink` would never
    // be true.
    const auto status = own_status(normal);
    if (!status)
        return Fail(worded(status.error(), path, "Path not found", "Failed to inspect path"));
    LocalPathInfo info;
    info.path = text::to_utf8(normal.native());
    // The root has no file name, so "/" is its own name, while "/srv/a" gives "a".
    info.name = normal.has_filename() ? text::to_utf8(normal.filename().native()) : info.path;
    info.isDir = S_ISDIR(status->st_mode);
    info.isSymlink = S_ISLNK(status->st_mode);
    return info;
}

Result<std::string, std::string> canonicalize(const std::string& path) {
    log::debug("[LocalFS] local_canonicalize: Canonicalizing path: {}", path);
    const auto normal = normalize_path_lexical(path);
    log::debug("[LocalFS] local_canonicalize: Normalized path: {:?}", normal.native());
    // Asks the file system, so a path that doesn't exist fails here even though normalizing it
    // worked.
    const auto resolved = resolve(normal);
    if (!resolved) {
        log::error("[LocalFS] local_canonicalize: Failed to canonicalize {:?}: {}", normal.native(),
                   resolved.error().text);
        return Fail(worded(resolved.error(), path, "Path not found", "Failed to resolve path"));
    }
    log::debug("[LocalFS] local_canonicalize: Canonical path: {}", resolved->native());
    return text::to_utf8(resolved->native());
}

} // namespace velith::local_fs
