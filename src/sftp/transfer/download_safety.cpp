/*
 * Checks where a download may be written, first by text and then on the disk. The text checks turn
 * down ".." segments and join a relative path to the download root. DownloadLinkCheck then walks
 * from its root down to a destination and refuses a symbolic link on the way. It remembers the
 * directories it has passed, so later files below them cost fewer lookups.
 */
#include "sftp/transfer/download_safety.h"

#include "sftp/transfer/failures.h"
#include "utils/files.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/core.h>

namespace velith::sftp {

namespace {

using std::filesystem::path;

auto refusal(std::string_view what, std::string_view subject) {
    return Fail(AppError::InvalidInput(fmt::format("{}: {}", what, subject)));
}

// Removes empty segments and "." from the path. If a link is followed by one, as in "link/.", the system
// follows the link even when told not to.
path without_idle_segments(const path& whole) {
    path bare;
    // "/srv/./a/" becomes "/srv/a". A "." in first place stays, so "." alone doesn't turn into an
    // empty path.
    for (const auto& segment : whole)
        if (!segment.empty() && (segment != "." || bare.empty()))
            bare /= segment;
    return bare;
}

} // namespace

Result<void, AppError> reject_traversal_in_local_path(std::string_view path) {
    // Whole segments are compared: "a/../b" is refused, but "a..b" passes.
    const auto segments = text::split(path, '/');
    if (std::ranges::find(segments, "..") != segments.end())
        return refusal("Rejected download destination containing parent-directory traversal", path);
    return {};
}

Result<path, AppError> join_under_download_root(const path& root, std::string_view relative) {
    constexpr auto unsafe = "Rejected unsafe remote path segment outside download directory";
    // The system ends a path at a NUL, so two dots before one would lead to the folder above.
    if (relative.starts_with('/') || relative.contains('\0'))
        return refusal(unsafe, relative);
    path below;
    for (const auto segment : text::split(relative, '/')) {
        if (segment == "..")
            return refusal(unsafe, relative);
        if (!segment.empty() && segment != ".")
            below /= segment;
    }
    // "" and "./" end up here; joined, they would name the root itself.
    if (below.empty())
        return refusal("Rejected empty remote path segment", relative);
    return root / below;
}

DownloadLinkCheck::DownloadLinkCheck(const path& root) : root_(without_idle_segments(root)) {}

Result<void, AppError> DownloadLinkCheck::refuse_links(const path& destination) {
    const auto bare = without_idle_segments(destination);
    // Compares by segment, so the root "/d/a" doesn't match "/d/ab". `next` is left at the first
    // segment below the root.
    auto [rest_of_root, next] = std::mismatch(root_.begin(), root_.end(), bare.begin(), bare.end());
    if (rest_of_root != root_.end())
        return refusal("Rejected remote path outside download directory", destination.native());
    for (path current = root_;; current /= *next++) {
        if (!checked_dirs_.contains(current.native())) {
            const auto status = own_status(current);
            // Where nothing exists, nothing below can be a link. The path isn't remembered, since
            // it may be made later.
            if (!status && status.error().code == ENOENT)
                return {};
            if (!status)
                return Fail(status.error());
            if (S_ISLNK(status->st_mode))
                return Fail(through_link("download", current.native()));
            if (S_ISDIR(status->st_mode))
                checked_dirs_.insert(current.native());
        }
        if (next == bare.end())
            return {};
    }
}

} // namespace velith::sftp
