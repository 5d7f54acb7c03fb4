/*
 * Keeps the folder of waiting downloads in order: it turns foreign text into file names, checks
 * that a path lies in the folder, and clears out what is no longer wanted. The checks work on
 * normalised path text, and pruning uses the same check to decide what it may keep. The functions
 * share no state but the disk.
 */
#include "update/pending_folder.h"

#include "error/io_error.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::update {

namespace fs = std::filesystem;

namespace {

// Compares whole components, not characters, so "pending-old" does not begin with "pending". A
// path shorter than `start` fails as well, because the comparison then stops before the end of
// `start`.
bool begins_with(const fs::path& path, const fs::path& start) {
    return std::mismatch(start.begin(), start.end(), path.begin(), path.end()).first == start.end();
}

std::string describe(std::error_code failed) {
    return IoError::from_code(failed.value()).text;
}

Result<void, std::string> prune_directory(const fs::path& folder, const std::optional<fs::path>& kept,
                                          std::vector<std::string>& removed) {
    std::error_code failed;
    fs::directory_iterator entries(folder, failed);
    if (failed)
        return Fail("Failed to read the update directory: " + describe(failed));
    for (; !failed && entries != fs::directory_iterator(); entries.increment(failed)) {
        const fs::path& path = entries->path();
        if (path == kept)
            continue;
        std::error_code stays;
        // A real folder on the way to the kept file is searched, not removed. symlink_status
        // doesn't follow links, so a link on that way is removed like other entries.
        if (kept && begins_with(*kept, path) && fs::is_directory(entries->symlink_status(stays))) {
            TRY(prune_directory(path, kept, removed));
            continue;
        }
        fs::remove_all(path, stays); // removes a link, not what it points to
        if (stays)
            log::warn("Failed to prune update artifact {:?}: {}", path.string(), describe(stays));
        else
            removed.push_back(text::to_utf8(path.string()));
    }
    if (failed)
        return Fail("Failed to read an update entry: " + describe(failed));
    return {};
}

} // namespace

fs::path update_pending_root(const fs::path& data) {
    return data / "updates" / "pending";
}

std::string sanitize_path_segment(std::string_view name, std::string_view fallback) {
    std::string segment;
    while (!name.empty()) {
        const char32_t c = text::take(name);
        const bool stays = c < 128 && (text::is_alphanumeric(c) || c == '-' || c == '.');
        segment += stays ? static_cast<char>(c) : '_';
    }
    // Past this check the segment holds a letter, digit or hyphen, so the trimming below can't
    // empty it. "v1.2/?" becomes "v1.2__" and then "v1.2". Dots are trimmed last, so no result
    // begins or ends with one.
    if (segment.find_first_not_of("_.") == segment.npos)
        return std::string(fallback);
    for (const char edge : {'_', '.'}) {
        segment.erase(segment.find_last_not_of(edge) + 1);
        segment.erase(0, segment.find_first_not_of(edge));
    }
    return segment;
}

fs::path normalize_path(const fs::path& path) {
    fs::path normal;
    for (const auto& component : path) {
        // A ".." at the root stays there, and one at the start of a relative path is dropped:
        // "../a/./b" gives "a/b".
        if (component == "..")
            normal = normal.parent_path();
        else if (component != "." && !component.empty())
            normal /= component;
    }
    return normal;
}

Result<fs::path, std::string> validate_download_path(const fs::path& data, const fs::path& path) {
    auto normal = normalize_path(path);
    if (!begins_with(normal, normalize_path(update_pending_root(data))))
        return Fail(std::string("Download path is outside the managed update directory"));
    return normal;
}

Result<std::vector<std::string>, std::string> prune_downloads(const fs::path& data, std::string_view keep) {
    const auto root = normalize_path(update_pending_root(data));
    std::vector<std::string> removed;
    if (std::error_code unknown; !fs::exists(root, unknown))
        return removed;
    // If `keep` is empty or lies outside the folder, nothing is kept and the whole content goes.
    const auto kept = validate_download_path(data, text::trim(keep));
    TRY(prune_directory(root, kept ? std::optional(*kept) : std::nullopt, removed));
    return removed;
}

} // namespace velith::update
