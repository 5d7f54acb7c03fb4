/*
 * Turns the coordinator's decisions into window calls and events to the pages. A window that
 * showed the tab is told to stop before the next step is taken, be it moving the floating window
 * or showing the tab elsewhere. The floating window may not exist yet; it is then built from its
 * plan along the way. TickState carries over from one action to the next what was last sent and
 * when the waiting began.
 */
#include "ui/drag/actions.h"

#include "utils/log.h"

namespace velith::ui::drag {

namespace {

using namespace std::chrono_literals;

// The dragged tab's own window waits this long, so that it doesn't flash up while the pointer only crosses
// the desktop on its way to another window's tab strip.
constexpr auto wait_before_showing = 50ms;
// Counted from the same start as the wait before showing, not after it.
constexpr auto wait_before_building = 100ms;

// Gives a copy, so that the coordinator isn't locked during the slow calls to the desktop.
Carrier floating_of(Drags& drags) {
    return drags.coordinator.lock()->floating;
}

// Works on its own copy of the carrier, and locks the coordinator only after the window is open,
// because opening waits for the main thread. Gives false if there is no plan or the building
// failed; is_opened then stays unset, and a later move can try again.
bool build(Drags& drags, Carrier floating, Point corner, bool visible) {
    if (!floating.deferred)
        return false;
    floating.deferred->corner = corner;
    const auto built = create_detached_os_window_with_visibility(drags.desktop, *floating.deferred, visible);
    if (!built) {
        log::error("[drag::poll] Failed to create deferred window: {}", built.error());
        return false;
    }
    const auto coordinator = drags.coordinator.lock();
    coordinator->floating.is_opened = true;
    coordinator->floating.is_show_pending = !visible;
    return true;
}

// Makes the window visible at once, without the waits in move.
void show_or_build(Drags& drags, Point corner, TickState& memory) {
    const auto floating = floating_of(drags);
    if (floating.is_opened) {
        drags.desktop.show(floating.label(), corner);
        focus_window(drags.desktop, floating.label()); // so that the dragged tab keeps the keyboard
        drags.coordinator.lock()->floating.is_show_pending = false;
    } else if (!build(drags, floating, corner, true)) {
        return;
    }
    // Remembered only on success, so that the next move to the same corner is skipped.
    memory.last_move = corner;
}

void move(Drags& drags, Point corner, TickState& memory) {
    const auto floating = floating_of(drags);
    if (floating.is_opened && !floating.is_show_pending) {
        // An empty last_move differs from every corner, so the first move after a reset goes
        // through.
        if (std::exchange(memory.last_move, corner) != corner)
            drags.desktop.move(floating.label(), corner);
        return;
    }
    const auto now = drags.clock.monotonic();
    // Set by the first move and kept until the memory is reset. A window without a spare is built
    // hidden once 100 ms have passed, and the next move shows it, since 50 ms are long over. An
    // adopted spare is already open and shows after 50 ms.
    memory.move_since = memory.move_since.value_or(now);
    const auto waited = now - *memory.move_since;
    if (floating.is_opened) {
        if (waited >= wait_before_showing)
            show_or_build(drags, corner, memory);
    } else if (waited >= wait_before_building && build(drags, floating, corner, false)) {
        log::info("[drag::poll] Created deferred window hidden after {} ms at ({}, {})", waited / 1ms,
                  corner.x, corner.y);
    }
}

void enter(Drags& drags, const DragAction& action) {
    const auto coordinator = *drags.coordinator.lock();
    // Without a window to exit, the tab comes from its own floating window, which has to vanish
    // now that another window shows the tab. Coming from another window, it was hidden before.
    const bool was_floating = !action.ghost_to_exit && !action.pane_to_exit;
    if (was_floating && coordinator.floating.is_opened)
        drags.desktop.hide(coordinator.floating.label());
    focus_window(drags.desktop, action.target);
    const auto [x, y] = action.point;
    if (action.kind == DragAction::PaneEnter)
        drags.desktop.emit(action.target, DragPaneEnterPayload{action.target, *coordinator.tab(), x, y});
    else
        drags.desktop.emit(action.target,
                           DragGhostEnterPayload{action.target, *coordinator.tab(), x, y, action.insert_index,
                                                 coordinator.grab_offset()});
}

template <class Update>
void send_if_new(Desktop& desktop, std::optional<Update>& last, const Update& update) {
    // Stores the update and compares it with the one before in a single step. The first one after
    // a reset is sent in any case.
    if (std::exchange(last, update) != update)
        desktop.emit(update.targetWindow, update);
}

} // namespace

void execute_action(Drags& drags, const DragAction& action, TickState& memory) {
    if (action.ghost_to_exit)
        emit_ghost_exit(drags.desktop, *action.ghost_to_exit);
    if (action.pane_to_exit)
        emit_pane_exit(drags.desktop, *action.pane_to_exit);
    const auto [x, y] = action.point;
    switch (action.kind) {
    case DragAction::Nothing: return;
    case DragAction::MoveWindow: return move(drags, action.point, memory);
    case DragAction::GhostUpdate:
        return send_if_new(drags.desktop, memory.last_ghost_update,
                           {action.target, x, y, action.insert_index});
    case DragAction::PaneUpdate:
        return send_if_new(drags.desktop, memory.last_pane_update, {action.target, x, y});
    case DragAction::GhostExitAndMove:
    // The memory is cleared first, since the window may have been hidden meanwhile and its last
    // corner no longer counts. The window appears at once: the tab has just left another window
    // and would otherwise be nowhere.
    case DragAction::PaneExitAndMove: memory = {}; return show_or_build(drags, action.point, memory);
    case DragAction::GhostEnter:
    case DragAction::GhostSwitch:
    case DragAction::PaneEnter:
    // Clearing the memory also restarts the wait for a window that hasn't been shown yet.
    case DragAction::PaneExitGhostEnter: memory = {}; return enter(drags, action);
    }
}

void focus_window(Desktop& desktop, const std::string& label) {
    if (const auto focused = desktop.focus(label); !focused)
        log::warn("[drag::poll] Failed to focus target window {}: {}", label, focused.error());
}

void emit_ghost_exit(Desktop& desktop, const std::string& label) {
    desktop.emit(label, DragGhostExitPayload{label});
}

void emit_pane_exit(Desktop& desktop, const std::string& label, bool dropped,
                    std::optional<std::string> tab_id) {
    desktop.emit(label, DragPaneExitPayload{dropped, std::move(tab_id), label});
}

} // namespace velith::ui::drag
