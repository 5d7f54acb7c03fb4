#pragma once

#include "error/app_error.h"
#include "utils/process.h"

#include <string>
#include <string_view>

namespace velith::local_fs {

// The system's tar, wherever the search path leads, without the user's defaults: they could add any option.
Result<ProcessStart, AppError> tar_command();

// Waits for its end and gives what it wrote. When it fails, the error is what it says itself.
Result<std::string, AppError> run_local_command(ProcessStart command, std::string_view name);

} // namespace velith::local_fs
