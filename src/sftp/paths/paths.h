#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>

// Paths of a server, as bytes. Nothing here asks the server or resolves "." and "..".
namespace velith::sftp {

std::string remote_child_path(std::string_view parent, std::string_view name);

struct ParentAndName {
    std::string parent;
    std::string name;
    char separator = '/';

    bool operator==(const ParentAndName&) const = default;
};

// Splits the path at its last "/" or "\".
ParentAndName split_parent_and_name(std::string_view path);
std::string join_parent_and_name(std::string_view parent, char separator, std::string_view name);

// What follows the last "/": nothing for a path that ends in one.
std::string_view remote_name(std::string_view path);

// Orders paths whatever their case, and those that differ only in case by their bytes. A sort makes one for
// each path, so that nothing is lower-cased twice.
struct PathOrder {
    explicit PathOrder(std::string_view path);

    std::string lowered;
    std::string path;

    auto operator<=>(const PathOrder&) const = default;
};

std::strong_ordering compare_case_insensitive_paths(std::string_view a, std::string_view b);

// A local relative path as the server gets it. It isn't converted to UTF-8, which could make two different
// names the same.
std::string normalize_relative_remote_path(std::string_view path);

// A hidden name beside the file, another one each time.
std::string remote_temp_path(std::string_view path);

// Without doubled and trailing slashes. Nothing when it isn't absolute or has "." or ".." in it.
std::optional<std::string> normalize_absolute_path(std::string_view path);

} // namespace velith::sftp
