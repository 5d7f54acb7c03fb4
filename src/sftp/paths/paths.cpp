#include "sftp/paths/paths.h"

#include "utils/bytes.h"
#include "utils/random.h"
#include "utils/text.h"

#include <climits>
#include <fmt/format.h>

namespace velith::sftp {

std::string remote_child_path(std::string_view parent, std::string_view name) {
    while (parent.ends_with('/'))
        parent.remove_suffix(1);
    return fmt::format("{}/{}", parent, name);
}

ParentAndName split_parent_and_name(std::string_view path) {
    const auto at = path.find_last_of("/\\");
    if (at == path.npos)
        return {.name = std::string(path)};
    const bool under_root = at == 0 && path[0] == '/';
    return {std::string(under_root ? "/" : path.substr(0, at)), std::string(path.substr(at + 1)), path[at]};
}

std::string join_parent_and_name(std::string_view parent, char separator, std::string_view name) {
    if (parent.empty() || (parent == "/" && separator == '/'))
        return fmt::format("{}{}", parent, name);
    return fmt::format("{}{}{}", parent, separator, name);
}

std::string_view remote_name(std::string_view path) {
    const auto slash = path.rfind('/');
    return slash == path.npos ? path : path.substr(slash + 1);
}

PathOrder::PathOrder(std::string_view path) : lowered(text::lower(path)), path(path) {}

std::strong_ordering compare_case_insensitive_paths(std::string_view a, std::string_view b) {
    return PathOrder(a) <=> PathOrder(b);
}

std::string normalize_relative_remote_path(std::string_view path) {
    std::vector<std::string_view> components;
    if (path.starts_with('/'))
        components.push_back("/");
    for (const auto piece : text::split(path, '/'))
        if (!piece.empty() && (piece != "." || components.empty()))
            components.push_back(piece);
    return fmt::to_string(fmt::join(components, "/"));
}

std::string remote_temp_path(std::string_view path) {
    const auto name = remote_name(path);
    const auto folder = path.substr(0, path.size() - name.size());
    const auto ending = fmt::format(".velith-{}.tmp", to_hex(random::os_random<16>()));
    // A long name is cut between two characters, so that the result isn't too long for a file's name.
    auto kept = std::min(name.size(), NAME_MAX - 1 - ending.size());
    while (kept > 0 && kept < name.size() && (name[kept] & 0xc0) == 0x80)
        --kept;
    return fmt::format("{}.{}{}", folder, name.substr(0, kept), ending);
}

std::optional<std::string> normalize_absolute_path(std::string_view path) {
    if (!path.starts_with('/'))
        return std::nullopt;
    auto pieces = text::split(path, '/');
    std::erase(pieces, "");
    for (const auto piece : pieces)
        if (piece == "." || piece == "..")
            return std::nullopt;
    return fmt::format("/{}", fmt::join(pieces, "/"));
}

} // namespace velith::sftp
