#pragma once

#include "error/refusal.h"
#include "utils/files.h"

// Backups and their settings reach the disk whole or not at all. Any of these can hang for as long as a
// network drive doesn't answer.
namespace velith::vault::backup_auto {

// Creates the folder and all folders above it.
Result<void, Refusal> create_folder(const std::filesystem::path& folder);

Result<void, Refusal> write_atomically(const std::filesystem::path& path, std::string_view content);
// The two halves of write_atomically.
Result<StagedFile, Refusal> stage(const std::filesystem::path& path, std::string_view content);
Result<void, Refusal> commit(StagedFile& staged, const std::filesystem::path& path);

} // namespace velith::vault::backup_auto
