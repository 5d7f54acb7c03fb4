#pragma once

#include "sftp/elevation/run_script.h"

// Scripts that work on files, with their exit status. The label names the operation in failures.
namespace velith::sftp::elevation {

struct ScriptEnd {
    std::string output; // trimmed
    std::int32_t status = 0;

    bool operator==(const ScriptEnd&) const = default;
};

Result<ScriptEnd, AppError> run_shell_script_raw(ssh::SshConnection& connection, const RootAccess* root,
                                                 std::string_view script, std::string_view label);

// A script that refuses prints why, and ends with a status other than 0.
Result<std::string, AppError> shell_output(const ScriptEnd& end, std::string_view label);

// The last line of a script's output has the tag and the status.
Result<ScriptEnd, AppError> split_status(std::string_view output, std::string_view tag,
                                         std::string_view label);

} // namespace velith::sftp::elevation
