#pragma once

#include "error/app_error.h"
#include "utils/process.h"

#include <string>
#include <string_view>

namespace velith::local_fs {

// The system's own tar, whatever PATH says, and without TAR_OPTIONS, which could add any option.
Result<ProcessStart, AppError> tar_command();

// Waits until the program has ended and gives its output. If it failed, the error is the program's own text.
Result<std::string, AppError> run_local_command(ProcessStart command, std::string_view name);

} // namespace velith::local_fs
