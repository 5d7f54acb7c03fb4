/*
 * Tries the folder itself first and climbs to its parent only on ENOENT, so an existing folder
 * ends the recursion.
 */
#include "utils/private_folders.h"

#include <cerrno>
#include <sys/stat.h>

namespace velith {

void create_private_folders(const std::filesystem::path& folder) {
    if (::mkdir(folder.c_str(), S_IRWXU) == 0 || errno != ENOENT || !folder.has_relative_path())
        return;
    create_private_folders(folder.parent_path());
    ::mkdir(folder.c_str(), S_IRWXU);
}

} // namespace velith
