/*
 * Reads files whole and replaces them so that a crash leaves either the old content or the new.
 * The readers share one loop, which fills the result directly. A replacement goes through
 * StagedFile: the content is written to a temporary file, flushed, closed and then renamed over
 * the target. Until that rename succeeds, the destructor removes the temporary file.
 */
#include "utils/files.h"

#include "utils/bytes.h"
#include "utils/random.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <limits>
#include <sys/stat.h>
#include <unistd.h>

namespace velith {

namespace {

template <class Text>
Result<Text, IoError> read(const Descriptor& file, std::size_t most) {
    if (!file)
        return Fail(IoError::last());
    struct stat status;
    const bool has_size = ::fstat(file.get(), &status) == 0 && status.st_size > 0;
    // One byte more than the file's size, so that the read that finds the end needs no larger
    // buffer. A size of 0 isn't relied on, because files in /proc report it even when they have
    // content.
    std::size_t room = has_size ? static_cast<std::size_t>(status.st_size) + 1 : 16384;
    // Reads straight into the text: a secret would stay behind in a buffer.
    Text content;
    std::size_t size = 0;
    // Stopping at the limit is no error here: the text is simply cut there, and a caller who must
    // know has to ask for one byte more than it accepts.
    while (size < most) {
        if (size == content.size()) {
            content.resize(std::min(size + room, most));
            // From now on each growth doubles the text, or adds 16384 bytes while it is smaller
            // than that.
            room = std::max<std::size_t>(content.size(), 16384);
        }
        const auto got = ::read(file.get(), content.data() + size, content.size() - size);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            return Fail(IoError::last());
        if (got == 0)
            break;
        size += static_cast<std::size_t>(got);
    }
    content.resize(size);
    return content;
}

Descriptor open_to_read(const std::filesystem::path& path, int flags = 0) {
    return Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC | flags));
}

UnreadFile unread(IoError cause) {
    using enum UnreadFile::Reason;
    switch (cause.code) {
    case ENOENT: return {missing, std::move(cause)};
    case EACCES:
    case EPERM: return {not_permitted, std::move(cause)};
    case ENXIO: return {not_regular, std::move(cause)}; // a socket, which can't be opened at all
    case EFBIG: return {too_large, std::move(cause)};
    default: return {other, std::move(cause)};
    }
}

} // namespace

Result<void, IoError> write_all(int file, std::string_view content) {
    while (!content.empty()) {
        const auto written = ::write(file, content.data(), content.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            return Fail(IoError::last());
        // A write may take only part of the content, so the loop goes on with the rest.
        content.remove_prefix(static_cast<std::size_t>(written));
    }
    return {};
}

Result<void, IoError> close_written(Descriptor file) {
    // Released first, so that the destructor doesn't close the number again. Closing can report a
    // write that failed late. After EINTR Linux has already freed the number, and a second try
    // could close a file opened meanwhile.
    if (::close(file.release()) < 0 && errno != EINTR)
        return Fail(IoError::last());
    return {};
}

Result<void, IoError> set_modified(int file, std::int64_t time) {
    // The first entry is the access time, which is left alone; the second is the modification time
    // in whole seconds.
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, {.tv_sec = time, .tv_nsec = 0}};
    if (::futimens(file, times) < 0)
        return Fail(IoError::last());
    return {};
}

Result<void, IoError> flush_to_disk(const std::filesystem::path& path) {
    const Descriptor file = open_to_read(path);
    if (!file || (::fsync(file.get()) < 0 && errno != EINVAL)) // not every file system supports it
        return Fail(IoError::last());
    return {};
}

Result<void, IoError> check_path(const std::filesystem::path& path) {
    // The system calls take a C string and would stop at the NUL, so they would act on a shorter
    // path than the one given.
    if (path.native().contains('\0'))
        return Fail(IoError::other("the path contains a NUL character"));
    return {};
}

Result<struct stat, IoError> own_status(const std::filesystem::path& path) {
    TRY(check_path(path));
    struct stat status;
    // Doesn't follow a link at the end of the path: the status is that of the link itself.
    if (::lstat(path.c_str(), &status) < 0)
        return Fail(IoError::last());
    return status;
}

Result<void, IoError> rename_to_free_name(const std::filesystem::path& from,
                                          const std::filesystem::path& to) {
    TRY(check_path(to));
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return {};
    // A file system that can't refuse to replace an entry answers EINVAL. Then the new name is checked below.
    if (errno != EEXIST && errno != EINVAL)
        return Fail(IoError::last());
    // On a file system that ignores case, renaming "a" to "A" finds the entry itself under the new name.
    if (const auto there = own_status(to)) {
        // The same device and inode mean that both names lead to the same file, so the rename may
        // go on. Anything else under the new name is reported as EEXIST, also when the file system
        // answered EINVAL.
        const auto moved = TRY(own_status(from));
        if (there->st_dev != moved.st_dev || there->st_ino != moved.st_ino)
            return Fail(IoError::from_code(EEXIST));
    }
    if (::rename(from.c_str(), to.c_str()) < 0)
        return Fail(IoError::last());
    return {};
}

Result<std::string, IoError> read_file(const std::filesystem::path& path) {
    return read<std::string>(open_to_read(path), std::numeric_limits<std::size_t>::max() - 1);
}

Result<WipedString, IoError> read_secret_file(const std::filesystem::path& path, std::size_t most) {
    // A longer file comes back cut to the given number of bytes, without an error.
    return read<WipedString>(open_to_read(path), most);
}

Result<WipedString, UnreadFile> read_regular_file(const std::filesystem::path& path, std::size_t limit) {
    // The open file is asked what it is: the path may name something else from one call to the next.
    const Descriptor file = open_to_read(path, O_NONBLOCK | O_NOCTTY);
    struct stat status;
    if (!file || ::fstat(file.get(), &status) < 0)
        return Fail(unread(IoError::last()));
    // The open doesn't wait for a writer when the path is a named pipe, so the call gets as far as
    // this check and can refuse it.
    if (!S_ISREG(status.st_mode))
        return Fail(UnreadFile{UnreadFile::Reason::not_regular, S_ISDIR(status.st_mode)
                                                                    ? IoError::from_code(EISDIR)
                                                                    : IoError::other("Not a regular file")});
    if (std::cmp_greater(status.st_size, limit))
        return Fail(unread(IoError::from_code(EFBIG)));
    // The file may have grown since its size was read. With a limit of 10 up to 11 bytes are read,
    // and an eleventh shows that it is too large.
    auto content = read<WipedString>(file, limit + 1);
    if (!content)
        return Fail(unread(content.error()));
    if (content->size() > limit)
        return Fail(unread(IoError::from_code(EFBIG)));
    return std::move(*content);
}

std::filesystem::path temporary_name(const std::filesystem::path& path) {
    // Stays in the folder of the target, because a rename can't cross file systems. The random
    // ending keeps two writers of one file apart.
    return path.native() + "." + to_hex(random::os_random<8>());
}

Result<StagedFile, IoError> StagedFile::at(const std::filesystem::path& temporary, std::string_view content) {
    // O_EXCL fails if the name exists, even as a link. Only the owner gets access, and the file
    // keeps these permissions after the rename, whatever the replaced file had.
    Descriptor file(::open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR));
    if (!file)
        return Fail(IoError::last());
    // Created only once the open has succeeded, so a name that was already taken isn't deleted.
    // Each failure below removes the temporary file through the destructor.
    StagedFile staged(temporary);
    TRY(write_all(file.get(), content));
    // Has to come before the rename: otherwise a power cut could leave the new name with missing
    // or partial content.
    if (::fsync(file.get()) < 0)
        return Fail(IoError::last());
    TRY(close_written(std::move(file)));
    return staged;
}

StagedFile::~StagedFile() {
    if (!temporary_.empty())
        ::unlink(temporary_.c_str());
}

Result<void, IoError> StagedFile::rename_to(const std::filesystem::path& path) {
    if (std::rename(temporary_.c_str(), path.c_str()) < 0)
        return Fail(IoError::last());
    // Only after success, so that a failed rename still gets cleaned up. The old name is free now,
    // and the destructor must not delete what others put there.
    temporary_.clear();
    // Until the folder is on the disk too, a power cut brings the old file back. Not every folder can be
    // flushed, and the new file is in place all the same.
    (void)flush_to_disk(path.parent_path());
    return {};
}

Result<void, IoError> replace_file(const std::filesystem::path& path, std::string_view content) {
    return replace_file(path, content, temporary_name(path));
}

Result<void, IoError> replace_file(const std::filesystem::path& path, std::string_view content,
                                   const std::filesystem::path& temporary) {
    ::unlink(temporary.c_str()); // may be left from a run that was killed
    // The temporary path must be on the target's file system and belong to one writer at a time,
    // as a second one would delete the first one's file.
    return TRY(StagedFile::at(temporary, content)).rename_to(path);
}

} // namespace velith
