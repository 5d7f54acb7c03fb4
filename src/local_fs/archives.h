#pragma once

#include "error/refusal.h"
#include "utils/archive_utils.h"

namespace velith::local_fs {

Result<std::vector<archive_utils::ArchiveContentEntry>, AppError>
list_archive_contents(const std::string& archive_path);

// Unpacks into a new folder, which is removed again when that fails. With `unwraps`, an archive that holds
// just one folder, with the new one's name, becomes that folder.
Result<void, Refusal> extract_archive(const std::string& archive_path, const std::string& destination_dir,
                                      std::optional<bool> unwraps = {});

// Packs entries of a folder into a new archive beside them.
Result<void, Refusal> create_archive(const std::string& base_dir,
                                     const std::vector<std::string>& source_names,
                                     const std::string& output_name, const std::string& format);

} // namespace velith::local_fs
