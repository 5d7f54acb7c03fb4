#include "ui/drag/end.h"

#include "ui/drag/actions.h"
#include "ui/stranded_tabs.h"
#include "utils/log.h"

#include <algorithm>

namespace velith::ui::drag {

namespace {

void withdraw_feedback(Desktop& desktop, const EndedDrag& ended) {
    if (ended.ghost_window)
        emit_ghost_exit(desktop, *ended.ghost_window);
    if (ended.pane_window)
        emit_pane_exit(desktop, *ended.pane_window, ended.payload.applied,
                       ended.payload.cancelled ? std::nullopt : ended.tab_id);
}

// False when the tab is still where it was.
bool apply_drop(session::SessionManager& sessions, const EndedDrag& ended) {
    if (ended.placement) {
        const auto docked = sessions.place_pane(*ended.tab_id, *ended.placement);
        if (!docked)
            log::error("[drag::poll] Failed to dock the tab into panes: {}", docked.error().debug());
        return docked.has_value();
    }
    const auto& target = *ended.payload.dropTarget;
    const auto index = target.insertIndex.transform([](std::size_t at) { return json::Length{at}; });
    const auto moved = sessions.move_tab(*ended.tab_id, target.windowId, index);
    if (!moved)
        log::error("[drag::poll] Failed to move tab: {}", moved.error().debug());
    return moved || !sessions.get_tab(*ended.tab_id);
}

// The main window was hidden when its tab went over another window. Unlike the others it can't close when it
// is empty.
void bring_back_main_window(Desktop& desktop, const EndedDrag& ended, std::optional<Point> corner) {
    if (!ended.ghost_window && !ended.pane_window)
        return;
    const auto& before = ended.floating.at_start;
    if (!ended.payload.applied || !before)
        return desktop.show("main", corner);
    desktop.show("main",
                 Point{before->position.x / before->scaleFactor, before->position.y / before->scaleFactor});
    if (before->isMaximised)
        desktop.maximise("main");
}

// True when the floating window still lists a tab. If the dragged tab has swapped places with a pane, that
// pane is now this window's tab.
bool keeps_a_tab(Drags& drags, const Carrier& floating) {
    const auto sessions = drags.model.lock();
    if (!sessions->get_window_tabs(floating.id).empty())
        return true;
    // A window that has a page closes itself, once it has handed over what it knows of the tab.
    if (floating.deferred && !floating.is_opened)
        if (const auto closed = sessions->close_window(*floating.id); !closed)
            log::error("[drag::poll] Failed to close unopened window: {}", closed.error().debug());
    return false;
}

// Without a corner the window stays where it is, or where it was planned.
void settle_floating_window(Drags& drags, const EndedDrag& ended, std::optional<Point> corner) {
    const Carrier& floating = ended.floating;
    if (!floating.id)
        return bring_back_main_window(drags.desktop, ended, corner);
    if (!keeps_a_tab(drags, floating))
        return;
    if (floating.is_opened) {
        drags.desktop.show(floating.label(), corner);
    } else if (auto plan = floating.deferred) {
        plan->corner = corner.value_or(plan->corner);
        if (!create_detached_os_window_with_visibility(drags.desktop, *plan, true))
            return rescue_stranded_tabs(drags.model, drags.desktop, *floating.id);
    } else {
        return;
    }
    drags.desktop.make_ordinary(floating.label());
}

// Focuses the window that now holds the dropped tab: the focus has wandered with the pointer.
void focus_holder(Drags& drags, const EndedDrag& ended) {
    const auto owner = session::find_owner(drags.model.lock()->state(), ended.tab_id.value_or(""));
    if (!owner)
        return;
    const auto label = owner->window == "main" ? "main" : window_label(owner->window);
    const auto report = drags.desktop.report(label);
    const bool windows_have_changed = ended.floating.id || ended.ghost_window || ended.pane_window;
    // A main window that is being built again isn't focused here: its page shows it, once it has something to
    // show.
    if (report && (windows_have_changed || !report->isFocused) &&
        (report->isVisible || label == ended.floating.label()))
        focus_window(drags.desktop, label);
}

} // namespace

void handle_drag_end(Drags& drags, Point pointer) {
    const auto target = drags.read_at(pointer).target;
    auto ended = drags.coordinator.lock()->finish({.dropTarget = target});
    bool& applied = ended.payload.applied;
    if (ended.ghost_window)
        applied = target && target->isOverTabBar;
    else if (ended.pane_window) // a closed main window takes no tab, though the model keeps its panes
        applied = ended.placement && std::ranges::count(drags.shown_labels(), *ended.pane_window);

    withdraw_feedback(drags.desktop, ended);
    applied = applied && apply_drop(*drags.model.lock(), ended);
    // An unknown pointer reads 0, 0. The window's corner then goes there, since the usual offset would put
    // its tab strip above the screen.
    settle_floating_window(drags, ended, pointer == Point() ? pointer : ended.floating.corner_at(pointer));
    focus_holder(drags, ended);
    drags.desktop.emit(std::nullopt, ended.payload);
    log::info("[drag::poll] Drag ended: applied={}, cancelled={}", applied, ended.payload.cancelled);
}

void cancel_drag(Drags& drags) {
    const auto ended = drags.coordinator.lock()->finish({.cancelled = true});
    withdraw_feedback(drags.desktop, ended);
    settle_floating_window(drags, ended, std::nullopt);
    drags.desktop.emit(std::nullopt, ended.payload);
}

} // namespace velith::ui::drag
