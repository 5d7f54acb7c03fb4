#include "local_fs/unpacking_folder.h"

#include "local_fs/paths.h"

#include <fcntl.h>
#include <fmt/format.h>

namespace velith::local_fs {

namespace fs = std::filesystem;

Result<UnpackingFolder, AppError> UnpackingFolder::make(const fs::path& outer_path) {
    if (const auto made = create_folders(outer_path, S_IRWXU); !made)
        return Fail(made.error());
    UnpackingFolder folder(
        outer_path, Descriptor(::open(outer_path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)));
    const int outer = folder.outer_.get();
    struct stat outer_status;
    if (outer < 0 || ::mkdir(folder.path().c_str(), 0777) < 0 || ::fstat(outer, &outer_status) < 0)
        return Fail(IoError::last());
    // By now another folder may have the path. One of the user's own is made private here. One of another
    // account has another owner than what the user makes in it.
    ::fchmod(outer, S_IRWXU);
    if (TRY(own_status(folder.path())).st_uid != outer_status.st_uid) {
        folder.outer_.close(); // what is in there isn't the user's to remove
        return Fail(IoError::other("The destination folder was replaced while it was being created"));
    }
    return folder;
}

UnpackingFolder::~UnpackingFolder() {
    if (!outer_)
        return;
    // The archive may have made its folders read-only, and their files can't be removed then.
    const auto folder = path();
    std::error_code ignored;
    fs::permissions(folder, fs::perms::owner_all, fs::perm_options::add, ignored);
    for (fs::recursive_directory_iterator entry(folder, ignored), end; entry != end; entry.increment(ignored))
        if (fs::is_directory(entry->symlink_status(ignored)))
            fs::permissions(*entry, fs::perms::owner_all, fs::perm_options::add, ignored);
    fs::remove_all(folder, ignored);
    ::rmdir(outer_path_.c_str());
}

fs::path UnpackingFolder::path() const {
    return fmt::format("/proc/self/fd/{}/unpacked", outer_.get());
}

Result<void, IoError> UnpackingFolder::rename_to(const fs::path& path, bool unwraps) const {
    auto unpacked = this->path();
    const auto inner = unpacked / path.filename();
    std::error_code ignored;
    if (unwraps && names_in(unpacked) == std::vector<std::string>{path.filename()} &&
        fs::is_directory(fs::symlink_status(inner, ignored))) {
        // Nothing can be moved out of a read-only folder.
        fs::permissions(unpacked, fs::perms::owner_all, fs::perm_options::add, ignored);
        unpacked = inner;
    }
    // The archive may have made its own folder read-only, and such a folder can't be moved into another one.
    const Descriptor folder(::open(unpacked.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    const auto itself = fmt::format("/proc/self/fd/{}", folder.get());
    const auto mode = TRY(own_status(unpacked)).st_mode & 07777;
    if (!(mode & S_IWUSR))
        ::chmod(itself.c_str(), mode | S_IWUSR);
    const auto renamed = rename_to_free_name(unpacked, path);
    if (!(mode & S_IWUSR))
        ::chmod(itself.c_str(), mode);
    return renamed;
}

} // namespace velith::local_fs
