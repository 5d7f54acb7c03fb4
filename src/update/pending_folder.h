#pragma once

#include "utils/result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Where downloads wait for their install: a folder for each release.
namespace velith::update {

std::filesystem::path update_pending_root(const std::filesystem::path& data);

// Makes a harmless file name of a text from the network, or gives `fallback` if nothing is left of it.
std::string sanitize_path_segment(std::string_view name, std::string_view fallback);
// Resolves "." and ".." in the path's text, without looking at the disk.
std::filesystem::path normalize_path(const std::filesystem::path& path);
// The normalised path, if it lies in the pending folder.
Result<std::filesystem::path, std::string> validate_download_path(const std::filesystem::path& data,
                                                                  const std::filesystem::path& path);

// Removes all downloads but the file `keep`, and gives the paths that it removed.
Result<std::vector<std::string>, std::string> prune_downloads(const std::filesystem::path& data,
                                                              std::string_view keep);

} // namespace velith::update
