#pragma once

#include "error/refusal.h"
#include "sftp/archives/capabilities.h"
#include "utils/result.h"

// The scripts that look into an archive and unpack it, with the tools that the host has. No path has a NUL.
namespace velith::sftp::archives {

// unzip reads wildcards in an archive's path, and could open another archive than the one that was meant.
bool unzip_takes_literally(std::string_view path);

// Prints one member a line.
Result<std::string, Refusal> list_script(const SftpArchiveCapabilities& host, SftpRootKind root_kind,
                                         const std::string& archive_path);

// The script unpacks into a new folder, which it removes again when that fails. Both paths are absolute. As
// root it follows no link that another account may have made. With `unwraps`, an archive that holds just one
// folder, with the new one's name, becomes that folder.
Result<std::string, Refusal> extract_script(const SftpArchiveCapabilities& host, SftpRootKind root_kind,
                                            const std::string& archive_path, const std::string& destination,
                                            bool unwraps = false);

} // namespace velith::sftp::archives
