#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace velith::support {

// An empty folder, gone with all its content at the end of the test.
class TemporaryFolder {
  public:
    TemporaryFolder() {
        std::string pattern = std::filesystem::temp_directory_path() / "velith-test-XXXXXX";
        path_ = mkdtemp(pattern.data());
    }

    TemporaryFolder(const TemporaryFolder&) = delete;

    // A process that the test started may still be writing its last files.
    ~TemporaryFolder() {
        std::error_code failure;
        for (int tries = 0; tries < 10; ++tries) {
            std::filesystem::remove_all(path_, failure);
            if (!failure)
                return;
        }
        std::filesystem::remove_all(path_);
    }

    const std::filesystem::path& path() const { return path_; }

    std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }

  private:
    std::filesystem::path path_;
};

} // namespace velith::support
