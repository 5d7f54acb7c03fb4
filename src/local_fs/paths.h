#pragma once

#include "error/io_error.h"
#include "utils/descriptor.h"
#include "utils/result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <vector>

namespace velith::local_fs {

// Replaces a leading "~" by the home folder, and resolves "." and "..". Follows no links.
std::filesystem::path normalize_path_lexical(std::string_view path);

std::optional<std::filesystem::path> home_folder();
// Never fails: without a home it is the working folder, or else the root.
std::filesystem::path get_home_dir_path();

// A page may send a NUL inside a path. The system would stop there and take another file.
Result<void, IoError> check_path(const std::filesystem::path& path);

// Follows every link. The path must exist.
Result<std::filesystem::path, IoError> resolve(const std::filesystem::path& path);

// What the system knows of the entry itself, not of what a link leads to.
Result<struct stat, IoError> own_status(const std::filesystem::path& path);

// Like open(), but fails with ELOOP when any part of the path is a link. For what lies in a folder that
// another account may be able to change since it was looked at.
Descriptor open_through_no_link(const std::filesystem::path& path, int flags, mode_t permissions = 0);

// Where a file is to be written that lies behind links. They are followed as far as the user, root or the
// owner of what they lead to has made them: another account that can change a folder on the path could have
// put one there since the file was opened. What is missing at the path's end stays as it is.
Result<std::filesystem::path, IoError> follow_trusted_links(const std::filesystem::path& path);

// The path of the entry itself: such links are followed in every part of the path but the last. The entry
// must exist.
Result<std::filesystem::path, IoError> locate(const std::filesystem::path& path);

// The same as open_through_no_link, with a reason for the user if a link is on the path.
Result<Descriptor, IoError> open_where_listed(const std::filesystem::path& path, int flags,
                                              mode_t permissions = 0);

// An entry as a name in its open folder. Another account that can change a folder on the path may put a link
// in its place after the user has seen what is there, and the entry of the same name elsewhere must stay.
struct HeldEntry {
    Descriptor folder;
    std::string name;

    Result<struct stat, IoError> status() const;
    // Leads to the entry for as long as this object lives, whatever happens to the folder's name.
    std::filesystem::path path() const;
};

// For a path as it was listed. Fails if a link is on it now. The entry itself may be one, or be missing.
Result<HeldEntry, IoError> hold(const std::filesystem::path& path);

// Sorted by their bytes.
Result<std::vector<std::string>, IoError> names_in(const std::filesystem::path& folder);

// Makes the folder and the folders above it, where they are missing.
Result<void, IoError> create_folders(const std::filesystem::path& path, mode_t permissions_of_last = 0777);
// Makes only the folders above this path, where they are missing.
Result<void, IoError> create_parents(const std::filesystem::path& path);

// These fail with EEXIST when the new name is taken.
Result<void, IoError> rename_to_free_name(const HeldEntry& from, const HeldEntry& to);
Result<void, IoError> rename_to_free_name(const std::filesystem::path& from, const std::filesystem::path& to);

// What the page shows: "{not_found}: {path}", "Permission denied: {path}", or "{otherwise}: {system's text}".
// With an empty `not_found`, a missing file is told like any other failure.
std::string worded(const IoError& error, std::string_view path, std::string_view not_found,
                   std::string_view otherwise);

} // namespace velith::local_fs
