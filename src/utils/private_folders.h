#pragma once

#include <filesystem>

namespace velith {

// Creates the folder with all that is missing above it, for the user alone whatever the umask says. It
// reports no failure: whoever then writes into the folder gets one.
void create_private_folders(const std::filesystem::path& folder);

} // namespace velith
