#pragma once

#include "error/app_error.h"
#include "utils/result.h"

#include <filesystem>
#include <memory>
#include <zip.h>

namespace velith::local_fs {

struct CloseZip {
    void operator()(zip_t* archive) const { ::zip_discard(archive); }
};

using ZipArchive = std::unique_ptr<zip_t, CloseZip>;

// Opens a ZIP archive for reading, with all its names as mere bytes. libzip refuses a whole archive when a
// name that is marked as UTF-8 has a control character beside a letter such as "é". So the marks are hidden
// from it.
Result<ZipArchive, AppError> open_zip(const std::filesystem::path& path);

} // namespace velith::local_fs
