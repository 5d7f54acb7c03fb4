#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

namespace velith {

// How many bytes the user may still write on the disk of a path. Without an answer errno tells why.
std::optional<std::uint64_t> free_space(const std::filesystem::path& path);

} // namespace velith
