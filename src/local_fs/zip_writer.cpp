#include "local_fs/zip_writer.h"

#include "local_fs/paths.h"
#include "utils/archive_utils.h"
#include "utils/descriptor.h"
#include "utils/text.h"

#include <algorithm>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <zip.h>

namespace velith::local_fs {

namespace {

using Archive = std::unique_ptr<zip_t, decltype([](zip_t* archive) { ::zip_discard(archive); })>;

AppError last_error(zip_t* archive) {
    return IoError::other(::zip_strerror(archive));
}

// All members are of the first day that the format knows, so that the same files give the same archive.
Result<void, AppError> describe(zip_t* archive, zip_int64_t index, mode_t mode) {
    constexpr zip_uint16_t first_day = 1 << 5 | 1;
    if (index < 0)
        return Fail(last_error(archive));
    const auto member = static_cast<zip_uint64_t>(index);
    if (::zip_file_set_external_attributes(archive, member, 0, ZIP_OPSYS_UNIX, mode << 16) < 0 ||
        ::zip_file_set_dostime(archive, member, 0, first_day, 0) < 0 ||
        (S_ISREG(mode) && ::zip_set_file_compression(archive, member, ZIP_CM_DEFLATE, 0) < 0))
        return Fail(last_error(archive));
    return {};
}

Result<void, AppError> add_file(zip_t* archive, const std::filesystem::path& path, const std::string& name,
                                const struct stat& status) {
    if (status.st_size >= 0xffffffff)
        return Fail(IoError::other("Large file option has not been set"));
    zip_source_t* source = ::zip_source_file(archive, path.c_str(), 0, -1);
    const auto index = source ? ::zip_file_add(archive, name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
    if (source && index < 0)
        ::zip_source_free(source);
    return describe(archive, index, S_IFREG | (status.st_mode & 0777));
}

Result<void, Refusal> add_path_to_zip(zip_t* archive, const std::filesystem::path& path, std::string name) {
    const auto status = own_status(path);
    if (!status)
        return Fail(AppError(status.error()));
    if (S_ISLNK(status->st_mode))
        return Fail(Refusal("Symbolic links are not supported in local ZIP archives yet."));
    std::ranges::replace(name, '\\', '/');
    if (S_ISREG(status->st_mode)) {
        TRY(add_file(archive, path, name, *status));
        return {};
    }
    if (!S_ISDIR(status->st_mode)) // a pipe would never end
        return Fail(AppError::InvalidInput("Not a regular file: " + name));
    while (name.ends_with('/'))
        name.pop_back();
    const auto index = ::zip_dir_add(archive, (name + "/").c_str(), ZIP_FL_ENC_UTF_8);
    TRY(describe(archive, index, S_IFDIR | (status->st_mode & 0777)));
    const auto inner_names = names_in(path);
    if (!inner_names)
        return Fail(AppError(inner_names.error()));
    for (const auto& inner : *inner_names) {
        std::error_code unknown;
        // Pipes, sockets and devices stay out, as they do when a folder is sent.
        if (!std::filesystem::is_other(std::filesystem::symlink_status(path / inner, unknown)))
            TRY(add_path_to_zip(archive, path / inner, name + "/" + text::to_utf8(inner)));
    }
    return {};
}

} // namespace

Result<void, Refusal> create_zip(const std::filesystem::path& path, const std::filesystem::path& folder,
                                 const std::vector<std::string>& names) {
    int code = 0;
    Archive archive(::zip_open(path.c_str(), ZIP_CREATE | ZIP_EXCL, &code));
    if (!archive)
        return Fail(AppError(code == ZIP_ER_EXISTS ? IoError::from_code(EEXIST) : IoError::last()));
    for (const auto& name : names) {
        TRY(archive_utils::validate_archive_component(name, "Archive source"));
        struct stat status;
        if (::stat((folder / name).c_str(), &status) < 0)
            return Fail(AppError::NotFound(name));
        TRY(add_path_to_zip(archive.get(), folder / name, name));
    }
    // The files are read only now, into a temporary file that takes this one's place.
    if (!Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666)))
        return Fail(AppError(IoError::last()));
    if (::zip_close(archive.get()) < 0) {
        const auto error = last_error(archive.get());
        std::error_code ignored;
        std::filesystem::remove(path, ignored);
        return Fail(error);
    }
    (void)archive.release();
    return {};
}

} // namespace velith::local_fs
