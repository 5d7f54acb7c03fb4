#pragma once

#include "error/app_error.h"
#include "utils/result.h"

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace velith::local_fs {

struct LocalCommand {
    std::vector<std::string> words;    // the program's path first
    std::filesystem::path folder = {}; // where it runs
};

// The system's tar, wherever the search path leads.
Result<LocalCommand, AppError> tar_command();

// Waits for its end and gives what it wrote. When it fails, the error is what it says itself.
Result<std::string, AppError> run_local_command(const LocalCommand& command, std::string_view name);

// "z" for a gzip archive, as tar's options have it.
std::string_view tar_compression(std::string_view kind);

} // namespace velith::local_fs
