#pragma once

#include "error/refusal.h"
#include "utils/archive_utils.h"

#include <cstdint>
#include <filesystem>

// Reads ZIP archives (PKWARE's APPNOTE.TXT).
namespace velith::local_fs {

Result<std::vector<archive_utils::ArchiveContentEntry>, AppError>
list_zip(const std::filesystem::path& archive);

inline constexpr std::uint64_t most_unpacked_bytes = 8ull << 30;

// Everything lands below the folder. A failure leaves what was written before.
Result<void, Refusal> extract_zip(const std::filesystem::path& archive, const std::filesystem::path& folder,
                                  std::uint64_t most_bytes = most_unpacked_bytes);

} // namespace velith::local_fs
