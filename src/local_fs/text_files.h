#pragma once

#include "local_fs/stamp.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <cstddef>
#include <optional>
#include <string>

// Reads and writes whole small text files, which may hold keys. A failure is the text that the page shows.
namespace velith::local_fs {

// In bytes. The editor opens texts up to this length, from this computer as from a server.
inline constexpr std::size_t longest_text = 5 * 1024 * 1024;

Result<WipedString, std::string> read_text_file(const std::string& path);
// With `replaces`, only that text is lost. A secret goes into a new file that only the user may read,
// whatever is there.
Result<void, std::string> write_text_file(const std::string& path, const SecureString& content,
                                          std::optional<bool> secret, const std::optional<Stamp>& replaces);

} // namespace velith::local_fs
