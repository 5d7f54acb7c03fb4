#pragma once

#include "error/io_error.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <filesystem>
#include <string>
#include <string_view>

namespace velith {

// Goes on until everything is written or it fails.
Result<void, IoError> write_all(int file, std::string_view content);

Result<std::string, IoError> read_file(const std::filesystem::path& path);
// The same for a text that may be secret, and no more than its first bytes.
Result<WipedString, IoError> read_secret_file(const std::filesystem::path& path, std::size_t most);

// Written to a temporary name beside it, then renamed: whoever reads the file finds the old content or the
// new one, whole, also after a power cut. Only the user may read it.
Result<void, IoError> replace_file(const std::filesystem::path& path, std::string_view content);
// The same with a temporary name of the caller's.
Result<void, IoError> replace_file(const std::filesystem::path& path, std::string_view content,
                                   const std::filesystem::path& temporary);

} // namespace velith
