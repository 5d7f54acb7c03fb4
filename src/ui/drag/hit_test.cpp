/*
 * Works out what the pointer is over during a drag. The shown windows are first narrowed to those
 * that may take the tab, and two separate tests then run on that list: one for a drop target, one
 * for panes. The drop target passes through the coordinator's stabilizer, so a call can change the
 * drag's memory as well as read it.
 */
#include "ui/drag/hit_test.h"

#include "ui/session/pane_tree.h"

#include <algorithm>

namespace velith::ui::drag {

namespace {

using namespace session;
using Labels = std::vector<std::string>;

// Whether a window of this type may hold the tab.
bool takes(WindowType window, TabType tab) {
    // Both sides must agree: an editor window takes editor tabs alone, and for another tab in
    // another kind of window false equals false, which lets it in.
    return window == WindowType::mixed ||
           (window == WindowType::file_editor) == (tab == TabType::file_editor);
}

// Needs a dragged tab, because its type is read without a check; compute_drop_target returns early
// when there is none.
Labels open_labels(const SessionState& state, const DragCoordinator& coordinator, const Labels& shown) {
    Labels labels;
    for (const auto& [key, window] : state.windows)
        if (window.id != coordinator.floating.id && std::ranges::count(shown, window.label) &&
            (coordinator.allows_mixed_tabs() || takes(window.windowType, coordinator.tab()->type)))
            labels.push_back(window.label);
    return labels;
}

// Of several windows the smallest: that one most likely lies on top.
std::optional<PaneHover> pane_hover_at(const SessionState& state, const std::string& tab_id,
                                       const Labels& open, Point pointer) {
    const auto tab = state.tabs.find(tab_id);
    // A tab split into panes is tested with all its leaves, a plain tab as its own single leaf.
    if (tab == state.tabs.end() ||
        !can_dock(state.tabs, tab->second.panes ? leaves(tab->second.panes->root) : std::vector{tab_id}))
        return std::nullopt;
    std::optional<PaneHover> hover;
    double smallest = 0;
    for (const auto& [key, window] : state.windows) {
        const auto found = state.bounds.find(key);
        if (found == state.bounds.end() || !std::ranges::count(open, window.label) || !window.activeTabId ||
            !can_dock(state.tabs, {*window.activeTabId}))
            continue;
        const WindowBounds& bounds = found->second;
        const Point inside{pointer.x - bounds.x, pointer.y - bounds.y};
        const double area = bounds.width * bounds.height;
        // The upper edge is exclusive, so the tab bar isn't part of the panes. For a window at
        // 100, 100 with a bar 40 high, a pointer at y 140 misses and one at 141 hits. Of two hits,
        // 800 by 600 beats 1200 by 800; equal areas keep the first one found.
        if (inside.x >= 0 && inside.x <= bounds.width && inside.y > bounds.tabBarHeight &&
            inside.y <= bounds.height && (!hover || area < smallest)) {
            hover = PaneHover{window.label, inside};
            smallest = area;
        }
    }
    return hover;
}

} // namespace

DropReading compute_drop_target(const SessionState& state, DragCoordinator& coordinator, const Labels& shown,
                                Point pointer, Instant now) {
    if (!coordinator.tab())
        return {};
    const auto open = open_labels(state, coordinator, shown);
    DropReading reading{
        .target = coordinator.stabilize_drop_target(
            calculate_drop_target_from_bounds(state, coordinator.query(pointer), open), now),
        .hover = pane_hover_at(state, coordinator.tab()->id, open, pointer),
    };
    if (reading.target) {
        // Throws when no bounds are stored under this key, so a target's window must have them.
        const WindowBounds& bounds = state.bounds.at(reading.target->windowId.value_or("main"));
        reading.corner = {bounds.x, bounds.y};
    }
    return reading;
}

} // namespace velith::ui::drag
