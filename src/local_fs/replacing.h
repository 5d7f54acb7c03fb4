#pragma once

#include "error/io_error.h"
#include "utils/result.h"

#include <filesystem>
#include <functional>

// Files of this computer are replaced by the same rule as those of servers (sftp/files/target.h): by a whole
// new one that takes the old one's name. Where no other file may take its place, it is written itself, once
// there is room for the new text.
namespace velith::local_fs {

// Who may not write the old file can't put another one in its place either. It isn't opened to learn that:
// network drives open an old file only to empty it, and a program that runs can be replaced but not opened.
Result<void, IoError> check_may_write(const std::filesystem::path& old);

// Where the new file is made: beside the old one, or in the folder for temporary files if nothing can be made
// there.
std::filesystem::path folder_of_new_file(const std::filesystem::path& old);

// Gives the new file, once it is whole, the place of the old one, which keeps its owner and permissions. The
// new one's own name is gone then, also after a failure, unless that names it: the old one can be half
// written in that case.
Result<void, IoError> put_in_place(
    const std::filesystem::path& whole, const std::filesystem::path& old,
    const std::function<void()>& on_progress = [] {});

} // namespace velith::local_fs
