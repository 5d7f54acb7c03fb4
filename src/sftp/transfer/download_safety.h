#pragma once

#include "error/app_error.h"
#include "utils/result.h"

#include <filesystem>
#include <unordered_set>

// The server chooses the names in a folder that is downloaded. None of them may lead out of the folder that
// the user chose, neither by its text nor through a link that is on the disk already.
namespace velith::sftp {

Result<void, AppError> reject_traversal_in_local_path(std::string_view path);
Result<std::filesystem::path, AppError> join_under_download_root(const std::filesystem::path& root,
                                                                 std::string_view relative);

class DownloadLinkCheck {
  public:
    explicit DownloadLinkCheck(const std::filesystem::path& root);

    // Fails if a link lies on the path. Only what exists can be checked, so call this for each folder just
    // before making it.
    Result<void, AppError> refuse_links(const std::filesystem::path& path);

  private:
    std::filesystem::path root_;
    std::unordered_set<std::string> checked_dirs_;
};

} // namespace velith::sftp
