#pragma once

#include "error/refusal.h"
#include "utils/result.h"

#include <filesystem>
#include <string>
#include <vector>

// Writes ZIP archives (PKWARE's APPNOTE.TXT).
namespace velith::local_fs {

// Packs these entries of the folder, whose path must have no links, each with all that is in it. Never
// replaces an existing file. An archive that can't be finished stays half written.
Result<void, Refusal> create_zip(const std::filesystem::path& archive, const std::filesystem::path& folder,
                                 const std::vector<std::string>& names);

} // namespace velith::local_fs
