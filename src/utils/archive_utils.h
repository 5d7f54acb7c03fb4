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

// Stands before what tar has said of files that others changed or removed while it read them.
inline constexpr char changed_while_packed[] =
    "The archive was made, but files changed while they were packed:";

struct ArchiveContentEntry {
    std::string path; // with "/" between the names, and at the end of a folder's path
    bool isDir = false;
    json::Omitted<std::uint64_t> size;

    bool operator==(const ArchiveContentEntry&) const = default;
};

BOOST_DESCRIBE_STRUCT(ArchiveContentEntry, (), (path, isDir, size))

// Refuses a value with a NUL character, which neither a shell word nor a path can hold. The label tells
// people what the value is.
Result<void, AppError> refuse_nul(std::string_view value, std::string_view label);

// "tar.gz", "tgz", "tar.bz2", "tbz2", "tar.xz", "txz", "tar" or "zip", by the ending of the name.
Result<std::string, AppError> detect_archive_kind_from_name(std::string_view name);
Result<std::string, AppError> detect_archive_kind_from_path_str(std::string_view path);
Result<std::string, AppError> detect_archive_kind(const std::filesystem::path& path);

// "z" for a gzip archive, as tar's options have it.
std::string_view tar_compression(std::string_view kind);

// The name with the ending of the format, "zip" or "tar.gz".
Result<std::string, AppError> ensure_archive_extension(std::string_view format, std::string_view name);

// Accepts only the name of one file or folder, no path. The label names it in the error.
Result<void, AppError> validate_archive_component(std::string_view value, std::string_view label);

// Refuses a listing that is too long for the page to show: an archive of some kilobytes can name millions of
// members, or as many folders in each other.
Result<void, AppError> check_listing_size(std::uint64_t members, std::uint64_t folders);
Result<void, AppError> check_listing_size(std::string_view listing);

// Reads a listing with one member a line.
std::vector<ArchiveContentEntry> parse_archive_member_lines(std::string_view listing);
// The same for tar, which prints "é" as "\303\251" where the locale isn't UTF-8.
std::vector<ArchiveContentEntry> parse_tar_listing(std::string_view listing);

} // namespace velith::archive_utils
