/*
 * Creates files that only their owner can read, and checks on the open file whether the file
 * system really kept those permissions. Where it did not, the Strictness decides between no file
 * and an open one; probe learns the same beforehand with a file that it deletes again.
 */
#include "ssh/session_log/owner_only.h"

#include "utils/id.h"
#include "utils/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace velith::ssh::session_log::owner_only {

namespace {

constexpr mode_t for_owner = S_IRUSR | S_IWUSR;

Result<bool, IoError> is_private(int file) {
    struct stat status;
    if (::fstat(file, &status) < 0)
        return Fail(IoError::last());
    return (status.st_mode & (S_IRWXG | S_IRWXO)) == 0;
}

Result<void, IoError> keep_private(int file) {
    if (TRY(is_private(file)))
        return {};
    if (::fchmod(file, for_owner) < 0)
        return Fail(IoError::last());
    // Some file systems accept fchmod without applying it, so only a second look at the mode
    // counts.
    if (!TRY(is_private(file)))
        return Fail(IoError::from_code(EOPNOTSUPP));
    return {};
}

} // namespace

Result<NewFile, IoError> create_new(const std::filesystem::path& path, Strictness strictness) {
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, for_owner));
    if (!file)
        return Fail(IoError::last());
    const auto kept = keep_private(file.get());
    if (kept)
        return NewFile{std::move(file), false};
    // Only these two codes mean missing permissions. Another error, such as EIO, fails with either
    // strictness.
    const bool has_no_permissions = kept.error().code == EPERM || kept.error().code == EOPNOTSUPP;
    if (has_no_permissions && strictness == Strictness::best_effort)
        return NewFile{std::move(file), true};
    // O_EXCL means that this call made the file, so no older log is removed here.
    file.close();
    ::unlink(path.c_str());
    return Fail(has_no_permissions ? not_private : kept.error());
}

Result<bool, IoError> probe(const std::filesystem::path& folder) {
    const auto path = folder / (".velith-check-" + id::generate() + ".tmp");
    const bool is_open_to_others = TRY(create_new(path, Strictness::best_effort)).is_open_to_others;
    if (::unlink(path.c_str()) < 0)
        log::warn("[SessionLog] The folder check's file stays: {}", IoError::last().text);
    return is_open_to_others;
}

} // namespace velith::ssh::session_log::owner_only
