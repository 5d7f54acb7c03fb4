#pragma once

#include "error/app_error.h"
#include "utils/process.h"

#include <functional>
#include <string>
#include <string_view>

namespace velith::local_fs {

// The system's own tar, whatever PATH says, and without TAR_OPTIONS, which could add any option. It speaks
// English, as on servers: the page tells its reasons from its closing lines.
Result<ProcessStart, AppError> tar_command();

using IsHarmless = std::function<bool(int code, const std::string& errors)>;

// Waits until the program has ended and gives its output. If it failed, the error is the program's own text.
// `is_harmless` can let an exit code other than 0 pass, and gets what the program has said of it. While the
// program runs, `check` is called many times a second. When that fails, the program is killed.
Result<std::string, AppError> run_local_command(ProcessStart command, std::string_view name,
                                                const std::function<Result<void, IoError>()>& check = {},
                                                const IsHarmless& is_harmless = {});

} // namespace velith::local_fs
