#include "local_fs/paths.h"

#include "utils/file_lists.h"
#include "utils/files.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <fcntl.h>
#include <fmt/format.h>
#include <linux/openat2.h>
#include <memory>
#include <pwd.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

namespace velith::local_fs {

namespace {

std::string home_of_account() {
    std::vector<char> buffer(16384);
    passwd entry;
    passwd* found = nullptr;
    if (::getpwuid_r(::getuid(), &entry, buffer.data(), buffer.size(), &found) != 0 || !found)
        return {};
    return found->pw_dir;
}

} // namespace

std::optional<std::filesystem::path> home_folder() {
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
    if (path == "~" || path.starts_with("~/"))
        expanded.replace(0, 1, text::to_utf8(get_home_dir_path().string()));
    std::vector<std::string_view> parts;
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

Result<void, IoError> check_path(const std::filesystem::path& path) {
    if (path.native().contains('\0'))
        return Fail(IoError::other("the path contains a NUL character"));
    return {};
}

Result<std::filesystem::path, IoError> resolve(const std::filesystem::path& path) {
    TRY(check_path(path));
    const std::unique_ptr<char, decltype(&std::free)> resolved(::realpath(path.c_str(), nullptr), &std::free);
    if (!resolved)
        return Fail(IoError::last());
    return resolved.get();
}

Result<struct stat, IoError> own_status(const std::filesystem::path& path) {
    TRY(check_path(path));
    return status_at(AT_FDCWD, path.c_str());
}

Result<std::filesystem::path, IoError> locate(const std::filesystem::path& path) {
    TRY(check_path(path));
    auto entry = path.has_filename() ? TRY(follow_trusted_links(path.parent_path())) / path.filename()
                                     : TRY(follow_trusted_links(path));
    TRY(own_status(entry));
    return entry;
}

Descriptor open_through_no_link(const std::filesystem::path& path, int flags, mode_t permissions) {
    const open_how how{.flags = static_cast<std::uint32_t>(flags),
                       .mode = flags & O_CREAT ? permissions : 0,
                       .resolve = RESOLVE_NO_SYMLINKS};
    const auto file = ::syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof how);
    // Linux before 5.6 doesn't know this call, and some containers forbid it.
    if (file < 0 && (errno == ENOSYS || errno == EPERM))
        return Descriptor(::open(path.c_str(), flags | O_NOFOLLOW, permissions));
    return Descriptor(static_cast<int>(file));
}

Result<std::filesystem::path, IoError> follow_trusted_links(const std::filesystem::path& path) {
    if (!path.is_absolute()) // none of the page's
        return path;
    std::filesystem::path at;
    std::deque<std::filesystem::path> to_come(path.begin(), path.end());
    for (int links_left = 40; !to_come.empty();) { // as in Linux
        const auto piece = std::move(to_come.front());
        to_come.pop_front();
        if (piece == "..")
            at = at.parent_path();
        if (piece == ".." || piece == "." || piece.empty())
            continue;
        const auto next = at / piece;
        const auto entry = own_status(next);
        if (!entry || !S_ISLNK(entry->st_mode)) {
            at = next;
            continue;
        }
        if (links_left-- == 0)
            return Fail(IoError::from_code(ELOOP));
        std::error_code failed;
        const auto target = std::filesystem::read_symlink(next, failed);
        if (failed)
            return Fail(IoError::from_code(failed.value()));
        struct stat end;
        const bool is_trusted = entry->st_uid == 0 || entry->st_uid == ::geteuid() ||
                                (::stat((at / target).c_str(), &end) == 0 && end.st_uid == entry->st_uid);
        if (!is_trusted)
            return Fail(IoError{ELOOP, refusal_of_foreign_link("velith", next.native(),
                                                               (at / target).lexically_normal().native())});
        to_come.insert(to_come.begin(), target.begin(), target.end());
    }
    return at;
}

Result<Descriptor, IoError> open_where_listed(const std::filesystem::path& path, int flags,
                                              mode_t permissions) {
    Descriptor file = open_through_no_link(path, flags, permissions);
    if (!file)
        return Fail(errno == ELOOP ? IoError{ELOOP, std::string(folder_moved)} : IoError::last());
    return file;
}

Result<struct stat, IoError> HeldEntry::status() const {
    return status_at(folder.get(), name.c_str());
}

std::filesystem::path HeldEntry::path() const {
    return fmt::format("/proc/self/fd/{}/{}", folder.get(), name);
}

Result<HeldEntry, IoError> hold(const std::filesystem::path& path) {
    TRY(check_path(path));
    if (!path.has_filename()) // "/" is in no folder
        return Fail(IoError::from_code(path.empty() ? ENOENT : EBUSY));
    const auto above = path.has_parent_path() ? path.parent_path() : ".";
    return HeldEntry{TRY(open_where_listed(above, O_PATH | O_DIRECTORY | O_CLOEXEC)), path.filename()};
}

Result<std::vector<std::string>, IoError> names_in(const std::filesystem::path& folder) {
    std::vector<std::string> names;
    std::error_code failed;
    for (std::filesystem::directory_iterator entry(folder, failed), end; !failed && entry != end;
         entry.increment(failed))
        names.push_back(entry->path().filename());
    if (failed)
        return Fail(IoError::from_code(failed.value()));
    std::ranges::sort(names);
    return names;
}

Result<void, IoError> create_folders(const std::filesystem::path& path, mode_t permissions_of_last) {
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
    if (!path.has_parent_path() || std::filesystem::exists(path.parent_path(), unknown))
        return {};
    return create_folders(path.parent_path());
}

Result<void, IoError> rename_to_free_name(const std::filesystem::path& from,
                                          const std::filesystem::path& to) {
    TRY(check_path(to));
    return velith::rename_to_free_name(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str());
}

Result<void, IoError> rename_to_free_name(const HeldEntry& from, const HeldEntry& to) {
    return velith::rename_to_free_name(from.folder.get(), from.name.c_str(), to.folder.get(),
                                       to.name.c_str());
}

std::string worded(const IoError& error, std::string_view path, std::string_view not_found,
                   std::string_view otherwise) {
    if (error.code == ENOENT && !not_found.empty())
        return std::string(not_found).append(": ").append(path);
    if (error.code == EACCES || error.code == EPERM)
        return std::string("Permission denied: ").append(path);
    return std::string(otherwise).append(": ").append(error.text);
}

} // namespace velith::local_fs
