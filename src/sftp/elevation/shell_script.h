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

// Gives the output or, for a status other than 0, an error with the output as its text.
Result<std::string, AppError> shell_output(const ScriptEnd& end, std::string_view label);

// Splits the exit status off the end of the output, where it follows the tag.
Result<ScriptEnd, AppError> split_status(std::string_view output, std::string_view tag,
                                         std::string_view label);

} // namespace velith::sftp::elevation
