#include "sftp/files/file_status.h"

#include "utils/files.h"

namespace velith::sftp {

FileStatus status_from(const Attributes& attributes) {
    FileStatus status{.size = attributes.size.value_or(0)};
    if (attributes.is_dir())
        status.kind = FileStatus::Kind::folder;
    else if (attributes.is_link())
        status.kind = FileStatus::Kind::link;
    else if (!attributes.is_regular())
        status.kind = FileStatus::Kind::special;
    if (attributes.times) {
        status.modified = attributes.times->modified;
        status.accessed = attributes.times->accessed;
    }
    if (attributes.permissions)
        status.permissions = *attributes.permissions & ALLPERMS;
    status.owner = attributes.owner;
    return status;
}

FileStatus status_from(const struct stat& local) {
    auto status = status_from(
        Attributes{.size = static_cast<std::uint64_t>(local.st_size), .permissions = local.st_mode});
    status.modified = std::max<std::int64_t>(local.st_mtim.tv_sec, 0);
    status.accessed = std::max<std::int64_t>(local.st_atim.tv_sec, 0);
    return status;
}

Found local_status(const std::string& path, Links links) {
    struct stat status;
    const auto ask = links == Links::follow ? ::stat : ::lstat;
    if (!check_path(path) || ask(path.c_str(), &status) < 0)
        return Fail(NoStatus{});
    return status_from(status);
}

Found remote_status(SftpClient& sftp, const std::string& path, Links links, const std::stop_token& stop) {
    const auto attributes = links == Links::follow ? sftp.stat(path, stop) : sftp.lstat(path, stop);
    if (!attributes)
        return Fail(attributes.error().is_refusal() ? NoStatus{} : NoStatus{attributes.error()});
    return status_from(*attributes);
}

} // namespace velith::sftp
