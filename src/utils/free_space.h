#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

namespace velith {

// What the user may still write on the disk of a path, in bytes. Nothing where that isn't known: errno tells
// why.
std::optional<std::uint64_t> free_space(const std::filesystem::path& path);

} // namespace velith
