/*
 * Works out which window a dragged tab would land in, and at which gap of its strip. Each live
 * window under the pointer becomes a Candidate, the lowest rank wins, and insert_index is asked
 * for a gap only when the pointer is on the winner's tab bar. Candidates point into the
 * SessionState, which must not change meanwhile. Nothing is remembered here: a steady gap rests on
 * the previous_ fields that the caller fills in.
 */
#include "ui/session/drop_target.h"

#include "ui/session/tab_strip.h"
#include "utils/log.h"

#include <algorithm>
#include <cmath>
#include <fmt/ranges.h>
#include <map>
#include <ranges>
#include <tuple>

namespace velith::ui::session {

namespace {

struct Candidate {
    const std::string* key;
    const Window* window;
    const WindowBounds* bounds;
    bool is_over_tab_bar;
    bool holds_dragged_tab;
    double distance; // to the middle of the tab bar

    // Compared field by field, and false sorts before true: a tab bar under the pointer beats a
    // window's body, then a window without the dragged tab beats the one that holds it. Nearness
    // to the bar's middle and the smaller y settle the rest.
    auto rank() const { return std::tuple(!is_over_tab_bar, holds_dragged_tab, distance, bounds->y); }
};

bool is_inside(const WindowBounds& bounds, double x, double y) {
    return bounds.x <= x && x <= bounds.x + bounds.width && bounds.y <= y && y <= bounds.y + bounds.height;
}

// The middles of the tabs that are really in the strip, from left to right.
std::vector<double> tab_centres(const Candidate& target) {
    std::multimap<double, double> by_edge;
    for (const auto& tab : target.bounds->tabPositions)
        if (lists(*target.window, tab.tabId))
            by_edge.emplace(tab.x, tab.x + 0.5 * tab.width);
    const auto centres = std::views::values(by_edge);
    return {centres.begin(), centres.end()};
}

std::optional<std::size_t> insert_index(const Candidate& target, const DragState& drag) {
    const auto centres = tab_centres(target);
    if (centres.empty())
        return std::nullopt;
    // The left edge of the dragged tab, not the pointer, is compared with the middles.
    const double x = drag.pointer_x - drag.grab_offset;
    const std::size_t nearest = std::ranges::count_if(centres, [&](double centre) { return centre < x; });
    // The old gap counts only in the same window and while it still exists; an index equal to the
    // size is the gap after the last tab.
    if (drag.previous_window != *target.key || !drag.previous_index || *drag.previous_index > centres.size())
        return nearest;

    // The gap moves only when the pointer is well past a tab's middle, or it would flicker under a hand that
    // isn't quite still. It moves tab by tab with the pointer, and catches up once the pointer rests.
    constexpr double margin = 6;
    // With middles at 50, 150 and 250 and the gap at 0, x = 160 gives 1 while the pointer moves
    // right and 2 once it rests. At x = 55 the gap stays at 0, though nearest is 1.
    const auto index = *drag.previous_index;
    const double moved = drag.previous_pointer_x ? drag.pointer_x - *drag.previous_pointer_x : 0;
    if (moved >= 0 && index < centres.size() && x > centres[index] + margin)
        return moved > 0 ? index + 1 : nearest;
    if (moved <= 0 && index > 0 && x < centres[index - 1] - margin)
        return moved < 0 ? index - 1 : nearest;
    return index;
}

} // namespace

std::optional<DropTarget> calculate_drop_target_from_bounds(const SessionState& state, const DragState& drag,
                                                            const std::vector<std::string>& live_labels) {
    log::trace("[SessionManager] calculate_drop_target: Checking bounds. Registered bounds: {}, Active "
               "windows: {}",
               std::views::keys(state.bounds), std::views::keys(state.windows));
    std::vector<Candidate> candidates;
    for (const auto& [key, bounds] : state.bounds) {
        const auto window = state.windows.find(key);
        if (window == state.windows.end()) {
            log::warn("[SessionManager] calculate_drop_target: Skipping orphaned bounds for window '{}' (not "
                      "in windows map)",
                      key);
            continue;
        }
        if (std::ranges::find(live_labels, window->second.label) == live_labels.end() ||
            !is_inside(bounds, drag.pointer_x, drag.pointer_y))
            continue;
        // is_inside has already ruled out a pointer above the window, so the bar's lower edge is
        // the only test left.
        candidates.push_back({
            .key = &key,
            .window = &window->second,
            .bounds = &bounds,
            .is_over_tab_bar = drag.pointer_y <= bounds.y + bounds.tabBarHeight,
            .holds_dragged_tab = lists(window->second, drag.dragged_tab_id),
            .distance = std::abs(drag.pointer_y - (bounds.y + 0.5 * bounds.tabBarHeight)),
        });
    }
    const auto best = std::ranges::min_element(candidates, {}, &Candidate::rank);
    if (best == candidates.end())
        return std::nullopt;
    return DropTarget{
        .windowId = best->window->id,
        .isOverTabBar = best->is_over_tab_bar,
        .insertIndex = best->is_over_tab_bar ? insert_index(*best, drag) : std::nullopt,
    };
}

} // namespace velith::ui::session
