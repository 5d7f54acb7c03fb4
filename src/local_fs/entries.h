#pragma once

#include "utils/result.h"

#include <string>

// Makes, moves and deletes files and folders. A link is moved or deleted itself, never what it leads to. A
// failure is the text that the page shows.
namespace velith::local_fs {

Result<void, std::string> create_file(const std::string& path);
Result<void, std::string> create_dir(const std::string& path);
// Never replaces an existing entry.
Result<void, std::string> rename_entry(const std::string& old_path, const std::string& new_path);
Result<void, std::string> delete_entry(const std::string& path, std::optional<bool> listed_as_file);

} // namespace velith::local_fs
