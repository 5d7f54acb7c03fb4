#include "local_fs/replacing.h"

#include "utils/files.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/xattr.h>

namespace velith::local_fs {

namespace {

// Opens the old file itself, and makes room for a longer text behind the old one: so a full disk loses
// nothing.
Result<Descriptor, IoError> open_with_room(const std::filesystem::path& path, off_t length) {
    const int emptied = length == 0 ? O_TRUNC : 0; // as network drives want it
    Descriptor file(::open(path.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC | emptied));
    struct stat old;
    if (!file || ::fstat(file.get(), &old) < 0)
        return Fail(IoError::last());
    int code = length > old.st_size ? EINTR : 0;
    while (code == EINTR)
        code = ::posix_fallocate(file.get(), old.st_size, length - old.st_size);
    if (code == 0)
        return file;
    (void)::ftruncate(file.get(), old.st_size);
    return Fail(IoError::from_code(code));
}

Result<void, IoError> copy(const std::filesystem::path& whole, const struct stat& text, Descriptor old,
                           const std::function<void()>& on_progress) {
    const Descriptor source(::open(whole.c_str(), O_RDONLY | O_CLOEXEC));
    std::string piece(131'072, '\0');
    for (auto left = text.st_size; left > 0;) {
        const auto size = ::read(source.get(), piece.data(), piece.size());
        if (size <= 0)
            return Fail(IoError::last());
        TRY(write_all(old.get(), std::string_view(piece).substr(0, static_cast<std::size_t>(size))));
        left -= size;
        on_progress();
    }
    if (::ftruncate(old.get(), text.st_size) < 0)
        return Fail(IoError::last());
    (void)set_modified(old.get(), text.st_mtim.tv_sec); // not every drive can keep it
    return close_written(std::move(old));
}

// Such as "this user may read it too", beside the owner's and the group's rights.
bool has_access_list(const std::filesystem::path& file) {
    return ::lgetxattr(file.c_str(), "system.posix_acl_access", nullptr, 0) > 0;
}

} // namespace

Result<void, IoError> check_may_write(const std::filesystem::path& old) {
    if (S_ISDIR(TRY(own_status(old)).st_mode))
        return Fail(IoError::from_code(EISDIR));
    if (::access(old.c_str(), W_OK) < 0)
        return Fail(IoError::last());
    return {};
}

std::filesystem::path folder_of_new_file(const std::filesystem::path& old) {
    std::error_code failed;
    const auto beside = old.parent_path();
    return ::access(beside.c_str(), W_OK) == 0 ? beside : std::filesystem::temp_directory_path(failed);
}

Result<void, IoError> put_in_place(const std::filesystem::path& whole, const std::filesystem::path& old,
                                   const std::function<void()>& on_progress) {
    const auto text = TRY(own_status(whole));
    const auto replaced = own_status(old);
    // Network drives that can't change the owner or the permissions give all files the same.
    const auto takes_rights = [&] {
        const bool has_owner = text.st_uid == replaced->st_uid && text.st_gid == replaced->st_gid;
        const auto permissions = replaced->st_mode & ACCESSPERMS;
        return (has_owner || ::chown(whole.c_str(), replaced->st_uid, replaced->st_gid) == 0) &&
               ((text.st_mode & ALLPERMS) == permissions || ::chmod(whole.c_str(), permissions) == 0);
    };
    // An emptied file is often a log that a program holds open, and one with a second name is to keep both.
    // An access list stays with its file, and a new one can have got another from its folder.
    const bool may_have_its_place =
        !replaced || (text.st_size > 0 && replaced->st_nlink == 1 && !has_access_list(old) &&
                      !has_access_list(whole) && takes_rights());
    if (may_have_its_place && ::rename(whole.c_str(), old.c_str()) == 0)
        return {};
    auto itself = open_with_room(old, text.st_size);
    const auto copied = itself ? copy(whole, text, std::move(*itself), on_progress) : Result<void, IoError>();
    if (!copied)
        return Fail(
            IoError{copied.error().code,
                    fmt::format("Failed to write the whole file (all of its new content is in {}): {}",
                                whole.native(), copied.error().text)});
    ::unlink(whole.c_str());
    return itself ? copied : Fail(itself.error());
}

} // namespace velith::local_fs
