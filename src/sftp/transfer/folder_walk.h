#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"
#include "sftp/types/transfer.h"

namespace velith::sftp {

// All that is below a folder, sorted: a folder comes before what is in it. Names are bytes.
struct FolderTree {
    struct Folder {
        std::string relative_path;
        std::uint32_t permissions_of_copy = 0777;
    };

    struct File {
        std::string path;
        std::string relative_path;
        std::uint64_t size = 0;
    };

    // A folder that can't be listed, or an entry that can't even be looked at. Nothing of it is in the tree.
    struct Unread {
        std::string path;
        std::string relative_path;
        AppError reason;
    };

    // A link, pipe, socket or device.
    struct Unsent {
        std::string relative_path;
        bool is_link;
    };

    std::uint32_t permissions_of_copy = 0777; // of the folder itself
    std::vector<Folder> directories;
    std::vector<File> files;
    std::vector<Unread> unread;
    std::vector<Unsent> left_out;
};

LeftOut summary_of(const std::vector<FolderTree::Unsent>& left_out);

// Called after each file or folder that is found, with the number of files so far.
using FolderReport = std::function<void(std::size_t files)>;

// Why the upload of a folder is refused, if it isn't to leave anything out.
AppError not_uploaded(const std::string& path, bool is_link);

// Both walks go on after what they can't read, unless that is the folder itself. This one ends as soon as
// `is_wanted` fails.
Result<FolderTree, AppError> collect_local_tree(const std::string& root,
                                                const std::function<Result<void, AppError>()>& is_wanted,
                                                const FolderReport& report = {});

// A server can make up a tree without end.
inline constexpr std::size_t MAX_DOWNLOAD_ENTRIES = 200'000;
inline constexpr std::size_t MAX_DOWNLOAD_DEPTH = 64;

// A link to a file counts as that file. Other links, pipes, sockets and devices are left out.
Result<FolderTree, AppError> collect_remote_tree(SftpClient& sftp, const std::string& root,
                                                 std::size_t most_entries = MAX_DOWNLOAD_ENTRIES,
                                                 const FolderReport& report = {});

} // namespace velith::sftp
