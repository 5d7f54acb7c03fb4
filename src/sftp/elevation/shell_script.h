#pragma once

#include "sftp/elevation/run_script.h"

namespace velith::sftp::elevation {

// Runs a script that works on files, and gives what it printed, trimmed. With a status other than 0 that is
// the text of the failure. The label names the operation in other failures.
Result<std::string, AppError> run_shell_script(ssh::SshConnection& connection, const RootAccess* root,
                                               std::string_view script, std::string_view label);

// The same of a script's whole output, which has its exit status at the end, behind the tag.
Result<std::string, AppError> result_of_script(std::string_view output, std::string_view tag,
                                               std::string_view label);

} // namespace velith::sftp::elevation
