#pragma once

#include "local_fs/stamp.h"
#include "sftp/client/client.h"

namespace velith::sftp {

using local_fs::Stamp;

// What transfers want to know of a file, on either side.
struct FileStatus {
    enum class Kind { regular, folder, link, special }; // special: pipes, sockets and devices

    Kind kind = Kind::regular;
    std::uint64_t size = 0;
    std::optional<std::int64_t> modified; // in seconds
    std::optional<std::int64_t> accessed;
    std::optional<std::uint32_t> permissions; // without the kind
    std::optional<Attributes::Owner> owner;   // of a server's file

    // The permissions of a copy. What its owner keeps from other accounts must not become open to them on
    // another computer.
    std::uint32_t of_copy() const {
        return (kind == Kind::folder ? 0700 : 0600) | (permissions.value_or(ACCESSPERMS) & ACCESSPERMS);
    }

    Stamp stamp() const { return {size, modified}; }
};

FileStatus status_from(const Attributes& attributes);
FileStatus status_from(const struct stat& status);

enum class Links { follow, keep };

// The file doesn't exist, unless `unanswered` is set: then it is unknown whether it does.
struct NoStatus {
    std::optional<SftpError> unanswered;
};

using Found = Result<FileStatus, NoStatus>;

Found local_status(const std::string& path, Links links);
Found remote_status(SftpClient& sftp, const std::string& path, Links links, const std::stop_token& stop = {});

} // namespace velith::sftp
