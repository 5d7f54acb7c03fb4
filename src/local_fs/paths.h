#pragma once

#include "utils/files.h"

#include <optional>
#include <vector>

namespace velith::local_fs {

// Replaces a leading "~" by the home folder, and resolves "." and "..". Follows no links.
std::filesystem::path normalize_path_lexical(std::string_view path);

std::optional<std::filesystem::path> home_folder();
// Never fails: without a home it is the working folder, or else the root.
std::filesystem::path get_home_dir_path();

// Follows every link. The path must exist.
Result<std::filesystem::path, IoError> resolve(const std::filesystem::path& path);

// Sorted by their bytes.
Result<std::vector<std::string>, IoError> names_in(const std::filesystem::path& folder);

// Makes the folder and the folders above it, where they are missing.
Result<void, IoError> create_folders(const std::filesystem::path& path, mode_t permissions_of_last = 0777);
// Makes only the folders above this path, where they are missing.
Result<void, IoError> create_parents(const std::filesystem::path& path);

// What the page shows: "{not_found}: {path}", "Permission denied: {path}", or "{otherwise}: {system's text}".
// With an empty `not_found`, a missing file is told like any other failure.
std::string worded(const IoError& error, std::string_view path, std::string_view not_found,
                   std::string_view otherwise);

} // namespace velith::local_fs
