#pragma once

#include "error/refusal.h"
#include "sftp/archives/capabilities.h"
#include "utils/result.h"

#include <vector>

namespace velith::sftp::archives {

struct NewArchive {
    std::string base_dir; // holds the entries and gets the archive; it has no NUL
    std::vector<std::string> source_names;
    std::string output_name; // with its ending or without
    std::string format;      // "zip" or "tar.gz"
};

// The script that packs the archive with the best tool that is safe for the account that runs it. The archive
// gets its name only when it is whole, and replaces nothing.
Result<std::string, Refusal> create_archive_script(const SftpArchiveCapabilities& host,
                                                   SftpRootKind root_kind, const NewArchive& archive);

} // namespace velith::sftp::archives
