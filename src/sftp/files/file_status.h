#pragma once

#include "sftp/client/client.h"

namespace velith::sftp {

// What transfers want to know of a file, on either side.
struct FileStatus {
    enum class Kind { regular, folder, link, special }; // special: pipes, sockets and devices

    Kind kind = Kind::regular;
    std::uint64_t size = 0;
    std::optional<std::int64_t> modified;     // in seconds
    std::optional<std::uint32_t> permissions; // without the kind
    std::optional<Attributes::Owner> owner;   // of a server's file

    // The permissions of a copy. What its owner keeps from other accounts must not become open to them on
    // another computer.
    std::uint32_t of_copy() const {
        return (kind == Kind::folder ? 0700 : 0600) | (permissions.value_or(ACCESSPERMS) & ACCESSPERMS);
    }

    // As far as can be told without reading it.
    bool has_text_of(const FileStatus& other) const {
        return size == other.size && modified == other.modified;
    }
};

FileStatus status_from(const Attributes& attributes);
FileStatus status_from(const struct stat& status);

// What tells that a file has changed, written as the page does. The digest of a small file's content may
// follow: the time counts whole seconds, and a program on the server may count up a number right after each
// save.
std::string stamp_of(const FileStatus& status, std::string_view digest = {});

// How an upload has left the server's file.
struct UploadEnd {
    bool is_whole = false;               // otherwise the server has half of it in the old one's place
    std::optional<FileStatus> read_back; // what the server has said of the whole file
    std::string digest;                  // of its content
};

enum class Links { follow, keep };

// The file doesn't exist, unless `unanswered` is set: then it is unknown whether it does.
struct NoStatus {
    std::optional<SftpError> unanswered;
};

using Found = Result<FileStatus, NoStatus>;

Found local_status(const std::string& path, Links links);
Found remote_status(SftpClient& sftp, const std::string& path, Links links, const std::stop_token& stop = {});

} // namespace velith::sftp
