#pragma once

#include <filesystem>

namespace velith {

// Creates the folder with all that is missing above it, for the user alone whatever the umask says. Whoever
// then writes into it hears what went wrong.
void create_private_folders(const std::filesystem::path& folder);

} // namespace velith
