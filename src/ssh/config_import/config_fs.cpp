#include "ssh/config_import/config_fs.h"

#include "ssh/config_import/wildcard.h"
#include "utils/files.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::ssh::config_import {

namespace fs = std::filesystem;

static constexpr std::size_t largest_file = 1'048'576;
static constexpr std::size_t longest_path = 4096;

Result<WipedString, std::string> DiskFs::read(const fs::path& path) {
    return read_capped(path);
}

Result<std::vector<fs::path>, std::string> DiskFs::glob(const fs::path& pattern) {
    std::vector<fs::path> candidates(1);
    for (const auto& component : pattern) {
        if (candidates.empty() || component.native().size() > longest_path)
            return std::vector<fs::path>();
        if (has_wildcard(component.native())) {
            for (const auto& folder : std::exchange(candidates, {}))
                for (const auto& name : TRY(matching_names(folder, component.native())))
                    candidates.push_back(folder / name);
        } else {
            for (auto& candidate : candidates)
                candidate /= component;
        }
        std::erase_if(candidates, [](const fs::path& path) { return path.native().size() > longest_path; });
    }
    std::error_code unreadable;
    std::erase_if(candidates, [&](const fs::path& path) { return !fs::is_regular_file(path, unreadable); });
    return candidates;
}

Result<std::vector<std::string>, std::string> DiskFs::matching_names(const fs::path& folder,
                                                                     std::string_view pattern) {
    TRY(take_entry());
    std::vector<std::string> names;
    std::error_code unreadable;
    for (fs::directory_iterator entry(folder, unreadable); entry != fs::directory_iterator();
         entry.increment(unreadable)) {
        TRY(take_entry());
        std::string name = entry->path().filename();
        if (text::is_utf8(name) && (!name.starts_with('.') || pattern.starts_with('.')) &&
            wildcard_match_within(pattern, name))
            names.push_back(std::move(name));
    }
    std::ranges::sort(names);
    return names;
}

Result<void, std::string> DiskFs::take_entry() {
    if (entries_left_ == 0)
        return Fail(
            fmt::format("finding its files would look at more than {} files and folders", entry_budget));
    --entries_left_;
    return {};
}

Result<WipedString, std::string> read_capped(const fs::path& path) {
    auto content = read_regular_file(path, largest_file);
    if (content && !text::is_utf8(content->view()))
        return Fail("Not a text file");
    if (content)
        return std::move(*content);
    using enum UnreadFile::Reason;
    switch (content.error().reason) {
    case missing: return Fail(std::string(no_such_file));
    case not_permitted: return Fail("Permission denied");
    case not_regular: return Fail(std::string(not_a_file));
    case too_large: return Fail("The file is too large");
    case other: break;
    }
    const auto& cause = content.error().cause;
    return Fail(cause.code == ENOTDIR ? std::string(no_such_file) : cause.text);
}

std::string display(const fs::path& path) {
    constexpr std::string_view verbatim_prefix = R"(\\?\)"; // of long paths on Windows
    auto shown = text::to_utf8(path.native());
    return shown.starts_with(verbatim_prefix) ? shown.substr(verbatim_prefix.size()) : shown;
}

} // namespace velith::ssh::config_import
