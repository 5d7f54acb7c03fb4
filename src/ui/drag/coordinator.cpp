/*
 * Decides what a pointer position means for the dragged tab, without touching a window itself. A
 * drag starts as a reorder, may go on to a floating window, and from there moves between other
 * windows' tab strips, their panes and floating again. Each position gives an action for the
 * caller to carry out, including which window must stop showing the tab. Finishing hands out what
 * is needed to wind up the drag and leaves the coordinator as new.
 */
#include "ui/drag/coordinator.h"

#include <utility>

namespace velith::ui::drag {

using enum DragMachineState;

void DragCoordinator::start_local_reorder(session::Tab tab, std::optional<std::string> window_id,
                                          bool allow_mixed_tabs, Point pointer, double grab_offset) {
    // Clears whatever an earlier drag left behind and asks its stop source to stop. The result is
    // dropped, so the caller has to have ended that drag properly.
    finish({});
    state_ = LocalReorder;
    tab_ = std::move(tab);
    floating.id = std::move(window_id);
    allow_mixed_tabs_ = allow_mixed_tabs;
    last_pointer_ = pointer;
    grab_offset_ = grab_offset;
}

// The tab, the grab offset and the last pointer stay as start_local_reorder set them, so that has
// to come first.
void DragCoordinator::enter_floating_window(Carrier window) {
    state_ = FloatingWindow;
    floating = std::move(window);
    stable_.reset();
}

// Keeps the insert index from flickering at the border between two tabs. If index 2 was accepted
// at 0 ms, a 3 at 30 ms is turned back into 2, while a 3 at 60 ms is accepted and starts a new 50
// ms. Another window's strip is accepted at once, and leaving the strips forgets the index.
std::optional<session::DropTarget>
DragCoordinator::stabilize_drop_target(std::optional<session::DropTarget> candidate, Instant now) {
    if (!candidate || !candidate->isOverTabBar) {
        stable_.reset();
        return candidate;
    }
    const auto window = candidate->windowId.value_or("main");
    if (stable_ && stable_->window == window &&
        (stable_->index == candidate->insertIndex || now - stable_->since < std::chrono::milliseconds(50)))
        candidate->insertIndex = stable_->index;
    else
        stable_ = StableTarget{window, candidate->insertIndex, now};
    return candidate;
}

DragAction DragCoordinator::update_position_over_panes(const std::optional<session::DropTarget>& target,
                                                       Point corner, const std::optional<PaneHover>& hover,
                                                       Point pointer) {
    last_pointer_ = pointer;
    if (!is_dragging())
        return {};
    // The window that shows the tab in its strip or over its panes has to stop showing it when the tab goes
    // anywhere else.
    DragAction action{.ghost_to_exit = state_ == Ghost ? std::optional(target_) : std::nullopt,
                      .pane_to_exit = state_ == PaneDock ? std::optional(target_) : std::nullopt};

    // The floating window lies under the pointer itself, so its own strip is no target.
    if (target && target->isOverTabBar && target->windowId != floating.id) {
        action.target = window_label(target->windowId);
        // Relative to the given corner: a pointer at (500, 40) and a corner at (300, 10) give
        // (200, 30).
        action.point = {pointer.x - corner.x, pointer.y - corner.y};
        action.insert_index = target->insertIndex;
        // The strip already shows the tab, so it must not be told to stop.
        if (action.ghost_to_exit == action.target) {
            action.kind = DragAction::GhostUpdate;
            action.ghost_to_exit.reset();
        } else {
            action.kind = state_ == Ghost      ? DragAction::GhostSwitch
                          : state_ == PaneDock ? DragAction::PaneExitGhostEnter
                                               : DragAction::GhostEnter;
        }
        state_ = Ghost;
        target_ = action.target;
        placement_.reset();
        return action;
    }
    // Still over the panes of the same window. The answer is built afresh, so it carries no exit,
    // and the placement chosen so far is kept.
    if (hover && action.pane_to_exit == hover->label)
        return {.kind = DragAction::PaneUpdate, .target = hover->label, .point = hover->pointer};
    if (hover)
        return enter_pane_dock(*hover, std::move(action));

    // Chosen from the old state, so state_ may change only afterwards. target_ keeps its old value
    // and means something only in Ghost and PaneDock.
    action.kind = state_ == Ghost      ? DragAction::GhostExitAndMove
                  : state_ == PaneDock ? DragAction::PaneExitAndMove
                                       : DragAction::MoveWindow;
    action.point = floating.corner_at(pointer);
    state_ = FloatingWindow;
    placement_.reset();
    return action;
}

// The exits are handed through, so that one action both takes the tab from the old window and
// shows it in the new one.
DragAction DragCoordinator::enter_pane_dock(const PaneHover& hover, DragAction exits) {
    state_ = PaneDock;
    target_ = hover.label;
    placement_.reset();
    exits.kind = DragAction::PaneEnter;
    exits.target = hover.label;
    exits.point = hover.pointer;
    return exits;
}

void DragCoordinator::set_pane_placement(const std::string& label,
                                         std::optional<session::PanePlacement> placement) {
    // An answer that arrives after the tab has moved on is dropped.
    if (state_ == PaneDock && target_ == label)
        placement_ = std::move(placement);
}

EndedDrag DragCoordinator::finish(DragEndPayload payload) {
    // Comes before the exchange, which puts a new stop_ in place of the old one.
    stop_.request_stop();
    auto ended = std::exchange(*this, DragCoordinator());
    return {.payload = std::move(payload),
            .tab_id = ended.tab_.transform([](const session::Tab& tab) { return tab.id; }),
            .floating = std::move(ended.floating),
            .ghost_window = ended.state_ == Ghost ? std::optional(ended.target_) : std::nullopt,
            .pane_window = ended.state_ == PaneDock ? std::optional(ended.target_) : std::nullopt,
            .placement = std::move(ended.placement_)};
}

// Leaves `dragged_tab_id` empty: the hit test isn't given the window that holds the tab anyway.
session::DragState DragCoordinator::query(Point pointer) const {
    // The last pointer is the previous one only until update_position_over_panes stores the new
    // position, so the query has to come before it.
    return {.pointer_x = pointer.x,
            .pointer_y = pointer.y,
            .grab_offset = grab_offset_,
            .previous_pointer_x = last_pointer_.x,
            .previous_window = stable_ ? std::optional(stable_->window) : std::nullopt,
            .previous_index = stable_ ? stable_->index : std::nullopt};
}

} // namespace velith::ui::drag
