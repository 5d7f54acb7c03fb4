#pragma once

#include "error/app_error.h"
#include "utils/descriptor.h"
#include "utils/result.h"

#include <filesystem>

namespace velith::local_fs {

// A new folder in which an archive is unpacked before it gets its real name. It lies in an outer folder that
// only the user can enter, and is reached through that one's descriptor. Otherwise another account that can
// change the folder above could put a link there, and the archive's files would replace those in the user's
// home.
class UnpackingFolder {
  public:
    // The outer folder gets this path, which must be free.
    static Result<UnpackingFolder, AppError> make(const std::filesystem::path& outer_path);

    UnpackingFolder(UnpackingFolder&& other) noexcept = default;
    // Removes what didn't get its real name.
    ~UnpackingFolder();

    std::filesystem::path path() const;
    // Gives it its real name, which must be free. With `unwraps`, the name goes to the folder in it, if that
    // has the same name and is alone there.
    Result<void, IoError> rename_to(const std::filesystem::path& path, bool unwraps) const;

  private:
    UnpackingFolder(std::filesystem::path outer_path, Descriptor outer)
        : outer_path_(std::move(outer_path)), outer_(std::move(outer)) {}

    std::filesystem::path outer_path_;
    Descriptor outer_;
};

} // namespace velith::local_fs
