/*
 * Turns the paths that callers write into usable ones, finds the home folder, and makes missing
 * folders. Normalizing works on the text alone, apart from looking up the home for "~", whereas
 * resolve() asks the file system and follows links. create_folders and create_parents call each
 * other, climbing until a folder exists and then making the missing ones downwards. Failures
 * travel as IoError until worded() turns them into text.
 */
#include "local_fs/paths.h"

#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <memory>
#include <pwd.h>
#include <unistd.h>
#include <vector>

namespace velith::local_fs {

namespace {

// Asks the account database; an empty string means that nothing was found. The result is copied
// out on return, since `pw_dir` points into `buffer`.
std::string home_of_account() {
    std::vector<char> buffer(16384);
    passwd entry;
    passwd* found = nullptr;
    // A missing account is no error for getpwuid_r(): it returns 0 and leaves `found` null, so
    // both are checked.
    if (::getpwuid_r(::getuid(), &entry, buffer.data(), buffer.size(), &found) != 0 || !found)
        return {};
    return found->pw_dir;
}

} // namespace

std::optional<std::filesystem::path> home_folder() {
    // An empty HOME counts as unset, and the account's entry is asked next.
    if (const char* home = std::getenv("HOME"); home && *home)
        return home;
    if (auto home = home_of_account(); !home.empty())
        return home;
    return std::nullopt;
}

std::filesystem::path get_home_dir_path() {
    if (auto home = home_folder())
        return *home;
    log::warn("[LocalFS] get_home_dir_path: home_dir() returned None, using current_dir");
    std::error_code failed;
    if (auto folder = std::filesystem::current_path(failed); !failed)
        return folder;
    log::error("[LocalFS] get_home_dir_path: Both home_dir and current_dir failed, using root");
    return "/";
}

std::filesystem::path normalize_path_lexical(std::string_view path) {
    std::string expanded(path);
    // Only "~" alone or before a slash is replaced; "~name" stays an ordinary name.
    if (path == "~" || path.starts_with("~/"))
        expanded.replace(0, 1, text::to_utf8(get_home_dir_path().string()));
    // The parts point into `expanded`, which must not change from here on.
    std::vector<std::string_view> parts;
    // "/a/./b/../c/" becomes "/a/c": the ".." takes back b, and "." and empty parts are dropped,
    // so no trailing slash is left. At the root ".." has nothing to take back, so "/../x" is "/x".
    // Links aren't considered: "/link/../x" is "/x" wherever the link leads.
    for (const auto part : text::split(expanded, '/')) {
        if (part == ".." && !parts.empty())
            parts.pop_back();
        else if (part != ".." && part != "." && !part.empty())
            parts.push_back(part);
    }
    std::filesystem::path normal = expanded.starts_with('/') ? "/" : "";
    for (const auto part : parts)
        normal /= part;
    return normal;
}

Result<std::filesystem::path, IoError> resolve(const std::filesystem::path& path) {
    TRY(check_path(path));
    // With a null buffer realpath() allocates the result, which must go back through free().
    const std::unique_ptr<char, decltype(&std::free)> resolved(::realpath(path.c_str(), nullptr), &std::free);
    if (!resolved)
        return Fail(IoError::last());
    return resolved.get();
}

Result<std::vector<std::string>, IoError> names_in(const std::filesystem::path& folder) {
    std::vector<std::string> names;
    std::error_code failed;
    // Uses increment() with an error code, since ++ would throw. After a failure the names read so
    // far are dropped.
    for (std::filesystem::directory_iterator entry(folder, failed), end; !failed && entry != end;
         entry.increment(failed))
        names.push_back(entry->path().filename());
    if (failed)
        return Fail(IoError::from_code(failed.value()));
    std::ranges::sort(names);
    return names;
}

Result<void, IoError> create_folders(const std::filesystem::path& path, mode_t permissions_of_last) {
    // For "/a/b/c" with only "/a" there, this makes "/a/b" first, with the default permissions.
    // `permissions_of_last` applies to c alone, and only if it is new.
    TRY(create_parents(path));
    if (::mkdir(path.c_str(), permissions_of_last) == 0)
        return {};
    std::error_code failed; // none when the folder is there already
    std::filesystem::create_directories(path, failed);
    if (failed)
        return Fail(IoError::from_code(failed.value()));
    return {};
}

Result<void, IoError> create_parents(const std::filesystem::path& path) {
    TRY(check_path(path));
    std::error_code unknown; // if exists() fails, making the folder tells why
    // A bare name has no parent to make; this and an existing parent end the climb.
    if (!path.has_parent_path() || std::filesystem::exists(path.parent_path(), unknown))
        return {};
    return create_folders(path.parent_path());
}

std::string worded(const IoError& error, std::string_view path, std::string_view not_found,
                   std::string_view otherwise) {
    // Tested in this order, with the two codes for missing rights sharing one text. Other codes,
    // and ENOENT without a `not_found` text, keep the system's wording.
    if (error.code == ENOENT && !not_found.empty())
        return std::string(not_found).append(": ").append(path);
    if (error.code == EACCES || error.code == EPERM)
        return std::string("Permission denied: ").append(path);
    return std::string(otherwise).append(": ").append(error.text);
}

} // namespace velith::local_fs
