#pragma once

#include "utils/json_text.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <string>
#include <vector>

// The folders and paths that the local file pane shows. A failure is the text that the page shows.
namespace velith::local_fs {

// Describes the entry itself: a link to a folder is not a folder.
struct LocalFileEntry {
    std::string name;
    std::string path;
    bool isDir = false;
    json::Omitted<std::uint64_t> size; // absent for folders
    json::Omitted<std::uint64_t> modified;
    bool isHidden = false;
    json::Omitted<std::string> permissions;
    json::Omitted<bool> isLink; // only present, and true, for links
};

struct LocalPathInfo {
    std::string name;
    std::string path;
    bool isDir = false;
    bool isSymlink = false;
};

BOOST_DESCRIBE_STRUCT(LocalFileEntry, (), (name, path, isDir, size, modified, isHidden, permissions, isLink))
BOOST_DESCRIBE_STRUCT(LocalPathInfo, (), (name, path, isDir, isSymlink))

// Folders first, each group by its names in lower case.
Result<std::vector<LocalFileEntry>, std::string> list_dir(const std::string& path);
Result<LocalPathInfo, std::string> get_path_info(const std::string& path);
Result<std::string, std::string> canonicalize(const std::string& path);

} // namespace velith::local_fs
