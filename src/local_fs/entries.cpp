/*
 * Creates, renames and deletes local entries, and words each failure for the page. Paths are first
 * normalized as text, without following links, so that an operation meets the link and not its
 * target. Deleting a folder is the long part: its parent is opened once, the content is removed
 * through open descriptors with an explicit stack of levels, and the emptied folder goes last.
 * FolderDeletion carries the count of removed entries and the place of a failure from the loop to
 * the final message.
 */
#include "local_fs/entries.h"

#include "local_fs/paths.h"
#include "utils/descriptor.h"
#include "utils/descriptor_limit.h"
#include "utils/file_lists.h"
#include "utils/folder_deletion.h"
#include "utils/log.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <memory>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <vector>

namespace velith::local_fs {

Result<void, std::string> create_file(const std::string& path) {
    log::debug("[LocalFS] local_create_file: Creating file: {}", path);
    const auto normal = normalize_path_lexical(path);
    log::debug("[LocalFS] local_create_file: Normalized path: {:?}", normal.native());
    if (const auto made = create_parents(normal); !made) {
        log::error("[LocalFS] local_create_file: Failed to create parent directories: {}", made.error().text);
        return Fail("Failed to create parent directories: " + made.error().text);
    }
    // O_EXCL makes the check for an existing entry and the creation one step, so a file that
    // appears in between is not opened or emptied. The mode 0666 is reduced by the process's
    // umask.
    if (!Descriptor(::open(normal.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666))) {
        // Taken before anything is logged, since later calls can change errno.
        const auto error = IoError::last();
        log::error("[LocalFS] local_create_file: Failed to create file: {}", error.text);
        if (error.code == EEXIST)
            return Fail("File already exists: " + path);
        return Fail(worded(error, path, "", "Failed to create file"));
    }
    log::info("[LocalFS] local_create_file: Created successfully");
    return {};
}

Result<void, std::string> create_dir(const std::string& path) {
    log::debug("[LocalFS] local_create_dir: Creating directory: {}", path);
    const auto normal = normalize_path_lexical(path);
    log::debug("[LocalFS] local_create_dir: Normalized path: {:?}", normal.native());
    // A folder that is there already counts as success here, unlike an existing file in
    // create_file.
    if (const auto made = create_folders(normal); !made) {
        log::error("[LocalFS] local_create_dir: Failed to create directory: {}", made.error().text);
        return Fail(worded(made.error(), path, "", "Failed to create directory"));
    }
    log::debug("[LocalFS] local_create_dir: Successfully created directory: {}", path);
    return {};
}

Result<void, std::string> rename_entry(const std::string& old_path, const std::string& new_path) {
    log::debug("[LocalFS] local_rename: {} -> {}", old_path, new_path);
    const auto entry = normalize_path_lexical(old_path);
    // Looks at the old entry first, so that a missing one is told as "Path not found" and not as a
    // failed rename.
    if (const auto found = own_status(entry); !found) {
        log::error("[LocalFS] local_rename: Canonicalize failed for {}: {}", old_path, found.error().text);
        return Fail(worded(found.error(), old_path, "Path not found", "Failed to resolve path"));
    }
    if (const auto renamed = rename_to_free_name(entry, normalize_path_lexical(new_path)); !renamed) {
        log::error("[LocalFS] local_rename: Failed: {}", renamed.error().text);
        return Fail("Failed to rename: " + renamed.error().text);
    }
    log::info("[LocalFS] local_rename: Success");
    return {};
}

namespace {

// One open folder on the way down in empty_folder. A null `folder` means that it couldn't be
// opened.
struct Level {
    std::string name; // in the folder above
    std::unique_ptr<DIR, decltype([](DIR* folder) { ::closedir(folder); })> folder;

    Level(int above, std::string name) : name(std::move(name)) {
        // Opens the name relative to the parent's descriptor, so a parent that is moved meanwhile
        // doesn't matter, and O_NOFOLLOW refuses a link. It reads `this->name` because the
        // parameter of the same name has been moved from.
        Descriptor opened(
            ::openat(above, this->name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        folder.reset(opened ? ::fdopendir(opened.get()) : nullptr);
        // After success the stream owns the descriptor and closedir() closes it, so it must be
        // released here or it would be closed twice. After a failure `opened` still closes it.
        if (folder)
            (void)opened.release();
    }
};

// Another account that can change a folder on the path could put a link to the user's home in its place, and
// the folder of the same name there would go. So this fails if a link is on the path.
Result<Descriptor, IoError> open_folder_above(const std::filesystem::path& path) {
    if (!path.has_filename()) // "/" is in no folder
        return Fail(IoError::from_code(EBUSY));
    // A bare name such as "a" has no parent path and lies in the working folder.
    const auto above = path.has_parent_path() ? path.parent_path() : ".";
    // O_PATH gives a handle that only serves as the starting point for the calls ending in "at",
    // so no right to read the parent is needed.
    constexpr int flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    const open_how how{.flags = flags, .resolve = RESOLVE_NO_SYMLINKS};
    auto opened = static_cast<int>(::syscall(SYS_openat2, AT_FDCWD, above.c_str(), &how, sizeof how));
    // Linux before 5.6 doesn't know this call, and some containers forbid it.
    if (opened < 0 && (errno == ENOSYS || errno == EPERM))
        opened = ::open(above.c_str(), flags | O_NOFOLLOW);
    if (opened < 0)
        return Fail(errno == ELOOP ? IoError{ELOOP, std::string(folder_moved)} : IoError::last());
    return Descriptor(opened);
}

// Removes what is in the folder, up to the first failure. Follows no link, not even one that takes a
// subfolder's place meanwhile. Doesn't call itself: somebody can have nested folders so deeply that it would
// end the program.
Result<void, IoError> empty_folder(int folder_above, const std::string& name_there, FolderDeletion& state) {
    // The chain of open folders: the first is the one to empty, the last is the one being read.
    std::vector<Level> levels;
    const auto fail = [&](const IoError& error, const std::string& name) {
        // Builds the failed path relative to the folder being emptied, so the first level's name
        // is left out. With levels top, a, b and the name "c" it is "a/b/c"; with an empty name
        // the trailing slash goes and "a/b" is left.
        for (std::size_t i = 1; i < levels.size(); ++i)
            state.failed_at += levels[i].name + '/';
        state.failed_at += name;
        if (name.empty() && !state.failed_at.empty())
            state.failed_at.pop_back();
        return Fail(error);
    };
    levels.emplace_back(folder_above, name_there);
    if (!levels.back().folder)
        return fail(IoError::last(), "");
    // For a folder with the file f and the subfolder d, which holds g: f is unlinked, d gives
    // EISDIR and is pushed, g is unlinked, the end of d pops it and removes it from its parent,
    // and the end of the top folder returns. `gone` is then 3.
    for (;;) {
        // readdir() returns null both at the end and on failure; only errno tells them apart, and
        // it isn't reset on success.
        errno = 0;
        const auto* next = ::readdir(levels.back().folder.get());
        if (!next && errno != 0)
            return fail(IoError::last(), "");
        // At the end of a folder, `name` becomes that folder's own name, taken before the level is
        // popped. The same unlinkat() below then removes the folder from its parent.
        std::string name = next ? next->d_name : std::move(levels.back().name);
        if (name == "." || name == "..")
            continue;
        if (!next)
            levels.pop_back();
        // The top folder has been read to its end. Its caller removes it.
        if (levels.empty())
            return {};
        const int above = ::dirfd(levels.back().folder.get());
        // An entry is tried as a file first, without asking for its type. Linux answers EISDIR for
        // a folder, and only then is it entered.
        if (::unlinkat(above, name.c_str(), next ? 0 : AT_REMOVEDIR) == 0 ||
            errno == ENOENT) { // somebody else may have been faster
            ++state.gone;
            continue;
        }
        // A finished folder that can't be removed, such as one that got a new entry meanwhile,
        // ends the deletion instead of being read again.
        if (!next || errno != EISDIR)
            return fail(IoError::last(), name);
        Level inner(above, name);
        if (!inner.folder)
            return fail(IoError::last(), name);
        // Each level keeps its folder open.
        if (const auto spare = require_spare_descriptors(::dirfd(inner.folder.get())); !spare)
            return fail(IoError::other(spare.error()), name);
        // The outer stream keeps its position, so reading goes on there once this level is popped.
        levels.push_back(std::move(inner));
    }
}

Result<void, IoError> delete_folder(const std::filesystem::path& path) {
    // The same descriptor serves for emptying the folder and for removing it, so both steps act in
    // the same parent.
    const auto above = TRY(open_folder_above(path));
    const std::string name = path.filename();
    FolderDeletion state;
    auto deleted = empty_folder(above.get(), name, state);
    // If only this last step fails, `failed_at` stays empty, as the folder itself is meant.
    if (deleted && ::unlinkat(above.get(), name.c_str(), AT_REMOVEDIR) < 0)
        deleted = Fail(IoError::last());
    if (!deleted)
        return Fail(IoError{deleted.error().code, state.failure(deleted.error().text)});
    return {};
}

} // namespace

Result<void, std::string> delete_entry(const std::string& path, std::optional<bool> listed_as_file) {
    log::debug("[LocalFS] local_delete: Deleting {}", path);
    const auto entry = normalize_path_lexical(path);
    const auto status = own_status(entry);
    if (!status) {
        log::error("[LocalFS] local_delete: Canonicalize failed for {}: {}", path, status.error().text);
        return Fail(worded(status.error(), path, "Path not found", "Failed to resolve path"));
    }
    // The status is that of the entry itself, so a link to a folder is called a file and is
    // unlinked below.
    const std::string kind = S_ISDIR(status->st_mode) ? "directory" : "file";
    // Starts as success; the branches below change it only on failure or through delete_folder.
    Result<void, IoError> deleted;
    // Refuses when the caller listed a file but a folder is there now; otherwise a whole tree
    // would go in place of one file. Without the argument this check is off.
    if (S_ISDIR(status->st_mode) && listed_as_file.value_or(false))
        deleted = Fail(IoError::other(std::string(became_folder)));
    else if (S_ISDIR(status->st_mode))
        deleted = delete_folder(entry);
    else if (::unlink(entry.c_str()) < 0)
        deleted = Fail(IoError::last());
    if (!deleted) {
        log::error("[LocalFS] local_delete: Failed to delete {}: {}", kind, deleted.error().text);
        return Fail("Failed to delete " + kind + ": " + deleted.error().text);
    }
    log::info("[LocalFS] local_delete: Success");
    return {};
}

} // namespace velith::local_fs
