#pragma once

#include "utils/result.h"
#include "utils/secret.h"

#include <string>

// Small text files, whole. They may hold keys. A failure is what the page shows.
namespace velith::local_fs {

Result<WipedString, std::string> read_text_file(const std::string& path);
Result<void, std::string> write_text_file(const std::string& path, const SecureString& content);

} // namespace velith::local_fs
