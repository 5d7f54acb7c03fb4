#pragma once

#include "utils/text.h"

#include <algorithm>
#include <cstdint>
#include <fmt/format.h>
#include <string>
#include <string_view>
#include <vector>

// What the listings of this computer and of a server have in common.
namespace velith {

// A page can't show more in a reasonable time. Anybody can fill a folder such as /tmp.
inline constexpr std::uint64_t most_listed_entries = 100'000;

inline std::string too_large_to_list(std::string_view folder) {
    return fmt::format("The folder {} is too large to list: more than {} entries.", folder,
                       most_listed_entries);
}

// The refusal to change something through a link that wasn't there when its folder was listed.
inline constexpr std::string_view folder_moved = "The folder is not where it was when it was listed: "
                                                 "something on its path was replaced by a link. List it "
                                                 "again, then try again.";

// The refusal to delete or open up a folder where a file was listed: nobody has agreed to that for what is in
// it.
inline constexpr std::string_view became_folder = "It was a file when its folder was listed, and is a folder "
                                                  "now. List the folder again, then try again.";

// "rwxr-xr-x" for 0755, and "rwxr-sr-x" for 02755, as ls has it.
inline std::string format_permissions_unix(std::uint32_t mode) {
    std::string text = "rwxrwxrwx";
    for (std::size_t i = 0; i < text.size(); ++i)
        if (!(mode & (0400u >> i)))
            text[i] = '-';
    constexpr std::string_view letters = "sst";
    for (std::size_t i = 0; i < letters.size(); ++i)
        if (mode & (04000u >> i)) {
            auto& execute = text[3 * i + 2];
            execute = execute == 'x' ? letters[i] : static_cast<char>(letters[i] + 'A' - 'a');
        }
    return text;
}

// Sorts folders before files, and each of these groups by the names in lower case.
template <class Entry>
std::vector<Entry> folders_first(std::vector<Entry> entries) {
    struct Rank {
        bool is_file;
        std::string lower_name;
        std::size_t place; // keeps equal names in order

        auto operator<=>(const Rank&) const = default;
    };

    std::vector<Rank> ranks;
    ranks.reserve(entries.size());
    for (const auto& entry : entries)
        ranks.push_back({!entry.isDir, text::lower(entry.name), ranks.size()});
    std::ranges::sort(ranks);
    std::vector<Entry> result;
    result.reserve(entries.size());
    for (const auto& rank : ranks)
        result.push_back(std::move(entries[rank.place]));
    return result;
}

} // namespace velith
