#pragma once

#include "utils/result.h"

#include <filesystem>
#include <string>

namespace velith::shell {

// Hands things over to the desktop's other programs. Whether a page may open an address is checked by the
// callers.
class Opener {
  public:
    Result<void, std::string> open_url(const std::string& url) const;
    Result<void, std::string> open_path(const std::filesystem::path& path) const;
    // Shows the file or folder, selected, in the file manager.
    Result<void, std::string> reveal(const std::filesystem::path& path) const;
};

} // namespace velith::shell
