/*
 * Finds, inserts and removes tab ids in a window's strip, with the position lookup also serving as
 * the membership test.
 */
#include "ui/session/tab_strip.h"

#include <algorithm>

namespace velith::ui::session {

// Gives the size of the strip when the tab is not listed, so check before using it as an index.
std::size_t position_in(const Window& window, const std::string& tab_id) {
    return static_cast<std::size_t>(std::ranges::find(window.tabIds, tab_id) - window.tabIds.begin());
}

bool lists(const Window& window, const std::string& tab_id) {
    return position_in(window, tab_id) < window.tabIds.size();
}

void insert_into(Window& window, const std::string& tab_id, std::optional<std::size_t> index) {
    const auto count = window.tabIds.size();
    // With three tabs, index 7 becomes 3, the end.
    const auto position = std::min(index.value_or(count), count);
    window.tabIds.insert(window.tabIds.begin() + static_cast<std::ptrdiff_t>(position), tab_id);
}

bool remove_from(Window& window, const std::string& tab_id) {
    std::erase(window.tabIds, tab_id);
    if (window.activeTabId != tab_id)
        return false;
    // The first tab takes over, or none if the strip is now empty.
    window.activeTabId = window.tabIds.empty() ? std::nullopt : std::optional(window.tabIds.front());
    return true;
}

} // namespace velith::ui::session
