#pragma once

#include "utils/result.h"

#include <string>

// Files and folders are made, moved and deleted. A link counts as itself, wherever it leads. A failure is
// what the page shows.
namespace velith::local_fs {

Result<void, std::string> create_file(const std::string& path);
Result<void, std::string> create_dir(const std::string& path);
// Never onto something that is there.
Result<void, std::string> rename_entry(const std::string& old_path, const std::string& new_path);
Result<void, std::string> delete_entry(const std::string& path);

} // namespace velith::local_fs
