#pragma once

#include "error/app_error.h"
#include "utils/json_text.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// What archives on this computer and on servers have in common. Nothing here touches a disk.
namespace velith::archive_utils {

struct ArchiveContentEntry {
    std::string path; // with "/"; a folder's ends with one
    bool isDir = false;
    json::Omitted<std::uint64_t> size;

    bool operator==(const ArchiveContentEntry&) const = default;
};

BOOST_DESCRIBE_STRUCT(ArchiveContentEntry, (), (path, isDir, size))

// "tar.gz", "tgz", "tar.bz2", "tbz2", "tar.xz", "txz", "tar" or "zip", by the ending of the name.
Result<std::string, AppError> detect_archive_kind_from_name(std::string_view name);
Result<std::string, AppError> detect_archive_kind_from_path_str(std::string_view path);
Result<std::string, AppError> detect_archive_kind(const std::filesystem::path& path);

// The name with the ending of the format, "zip" or "tar.gz".
Result<std::string, AppError> ensure_archive_extension(std::string_view format, std::string_view name);

// The name of one file or folder, without a way to others. The label tells people what it is.
Result<void, AppError> validate_archive_component(std::string_view value, std::string_view label);

// One member a line.
std::vector<ArchiveContentEntry> parse_archive_member_lines(std::string_view listing);

} // namespace velith::archive_utils
