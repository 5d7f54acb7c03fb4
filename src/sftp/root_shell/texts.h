#pragma once

#include "utils/file_lists.h"

#include <string_view>

// What root's scripts say. Their shell functions and their Python programs use the same words.
namespace velith::sftp::root_shell {

inline constexpr std::string_view owner_changed = "The entry's owner is not the one that was listed: another "
                                                  "file may have taken its place. List the folder "
                                                  "again, then try again.";

// Of a folder. After the first, the tool's own words follow.
inline constexpr std::string_view deleted_partly = "This is left in it, and all else is gone:";
inline constexpr std::string_view deleted_perhaps_partly = "Some of what was in it may be gone.";

// The entry's path follows each of these.
inline constexpr std::string_view hard_link_unlisted = "As root, permissions are not changed on a file with "
                                                       "more than one hard link whose owner was not listed: ";
inline constexpr std::string_view hard_link_shared_folder =
    "As root, permissions are not changed on a file with more than one hard link in a folder that other "
    "accounts "
    "can change: ";
inline constexpr std::string_view foreign_link_shared_folder =
    "As root, permissions are not changed on a file in a folder that other accounts can change, unless the "
    "host "
    "stops them from hard-linking files they do not own (Linux: fs.protected_hardlinks=1): ";

inline constexpr std::string_view protected_hardlinks = "/proc/sys/fs/protected_hardlinks";

} // namespace velith::sftp::root_shell
