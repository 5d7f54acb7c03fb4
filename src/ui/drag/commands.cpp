/*
 * Handles the requests of the pages to start, detach and cancel a drag. Starting and detaching
 * first end an earlier drag, then put the new one into the coordinator, and start the poll thread
 * once a window floats. Detaching also gives the tab a window in the session model, while the
 * window on the screen is either the adopted spare or only a plan to be built later. These three
 * commands hold Drags::turn to their end, so they can't interleave; the model and the coordinator
 * have locks of their own, taken for shorter stretches.
 */
#include "ui/drag/commands.h"

#include "ui/drag/end.h"
#include "ui/drag/poll.h"
#include "utils/log.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <ranges>

namespace velith::ui::drag {

namespace {

// Cancels an earlier drag that is still under way. Just forgetting it would leave its tab in a window that is
// hidden, or was never built.
void end_earlier_drag(Drags& drags) {
    // The result is kept in a variable and the lock let go before cancel_drag starts.
    if (const bool is_dragging = drags.coordinator.lock()->is_dragging(); is_dragging)
        cancel_drag(drags);
}

struct Detached {
    std::string window_id;
    session::Tab tab;
};

// Creates the window in the model and puts the tab at its first place. The model stays locked
// throughout, so nobody sees the new window without its tab.
Result<Detached, std::string> move_to_new_window(Drags& drags, const session::DetachTabInput& input,
                                                 std::optional<session::WindowType> type,
                                                 const std::optional<TakenSpare>& spare) {
    const auto sessions = drags.model.lock();
    // With a spare, the model's window takes over the spare's id. The label follows from the id,
    // so the session window and the spare on the screen belong together.
    const auto id =
        spare ? sessions->create_window_with_id(spare->id(), type) : sessions->create_window(type);
    if (!id)
        return Fail("Failed to create window: " + id.error().debug());
    if (const auto moved = sessions->move_tab(input.tabId, *id, json::Length{0}); !moved) {
        (void)sessions->close_window(*id); // the user couldn't close it: it isn't on the screen yet
        return Fail("Failed to move tab: " + moved.error().debug());
    }
    // Sent to all windows. A source without an id is the main window.
    if (sessions->get_window_tabs(input.fromWindowId).empty())
        drags.desktop.emit(std::nullopt, DragSourceEmptyPayload{input.fromWindowId.value_or("main")});
    auto tab = sessions->get_tab(input.tabId);
    if (!tab)
        return Fail(fmt::format("Tab {} not found after move", input.tabId));
    return Detached{*id, *std::move(tab)};
}

// A tab that was just detached may already be over another window's tab strip. That strip then shows it at
// once, and this gives true.
bool preflight(Drags& drags, Point pointer, const std::string& window_id) {
    log::info("[drag::commands] Pre-flight: cursor=({}, {}), registered bounds: {}", pointer.x, pointer.y,
              std::views::keys(drags.model.lock()->state().bounds));
    log::info("[drag::commands] Pre-flight: open_labels={}, new_window_id={}", drags.shown_labels(),
              window_id);
    auto reading = drags.read_at(pointer);
    log::info("[drag::commands] Pre-flight: raw drop target={}", json::to_text(reading.target));
    // Only a tab strip counts here. Over the rest of a window, the new window floats as usual.
    if (reading.target && !reading.target->isOverTabBar)
        reading.target.reset();
    log::info("[drag::commands] Pre-flight: filtered (over_tab_bar && not self)={}",
              json::to_text(reading.target));
    if (!reading.target)
        return false;
    log::info("[drag::commands] Cursor over target — entering ghost directly");
    // No pane is passed on, so this can enter a strip but never a pane. It relies on the
    // coordinator already holding the new floating window, because that window's own strip has to
    // be passed over.
    const auto action =
        drags.coordinator.lock()->update_position_over_panes(reading.target, reading.corner, {}, pointer);
    TickState memory;
    execute_action(drags, action, memory);
    return true;
}

Result<void, std::string> drag_set_pane_placement(Drags& drags, const shell::Window& window,
                                                  std::optional<session::PanePlacement> placement) {
    // The placement is tied to the label of the window that sent it. The coordinator ignores it
    // unless the tab is over that window's panes.
    drags.coordinator.lock()->set_pane_placement(window.label(), std::move(placement));
    return {};
}

template <class... Events>
void declare_events(shell::Commands& commands) {
    (commands.declare_event<Events>(std::string(Events::name)), ...);
}

} // namespace

Result<void, std::string> drag_start(Drags& drags, const std::string& tab_id,
                                     const std::optional<std::string>& window_id, double cursor_x,
                                     double cursor_y, double grab_offset, bool allow_mixed_tabs,
                                     bool is_single_tab_window, std::optional<double> tab_offset_x,
                                     std::optional<double> tab_offset_y) {
    log::info("[drag::commands] drag_start: tab={}, from_window={}, single_tab_window={}", tab_id,
              log::shown(window_id), is_single_tab_window);
    const auto turn = drags.turn.lock();
    // Looked up before the earlier drag is ended, so a request with an unknown tab leaves that
    // drag alone.
    auto tab = drags.model.lock()->get_tab(tab_id);
    if (!tab)
        return Fail(fmt::format("Tab {} not found", tab_id));
    end_earlier_drag(drags);
    drags.coordinator.lock()->start_local_reorder(*std::move(tab), window_id, allow_mixed_tabs,
                                                  {cursor_x, cursor_y}, grab_offset);
    // With other tabs in the window, the drag stays a reorder within the strip: nothing floats and
    // no poll thread is started here.
    if (!is_single_tab_window)
        return {};

    const auto report = drags.desktop.report(window_label(window_id));
    // Where the window's place can't be known, it can't be put under the pointer by coordinates,
    // so the window manager is asked to move it.
    if (report && !report->isPlaceKnown)
        drags.desktop.start_dragging(window_label(window_id));
    // The window exists already, so it is marked as open and gets no plan to build from.
    drags.coordinator.lock()->enter_floating_window(
        {.id = window_id,
         .tab_offset = {tab_offset_x.value_or(0), tab_offset_y.value_or(0)},
         .is_opened = true,
         .at_start = report});
    spawn_poll_thread(drags, report ? report->scaleFactor : 1);
    return {};
}

Result<std::string, std::string> drag_detach_tab(Drags& drags, SpareWindow& spare,
                                                 const session::DetachTabInput& input) {
    log::info("[drag::commands] drag_detach_tab: tab={}, from_window={}, pos=({}, {})", input.tabId,
              log::shown(input.fromWindowId), input.screenX, input.screenY);
    std::optional<session::WindowType> type;
    // An unknown type fails here, before the earlier drag is ended or the model is changed.
    if (input.windowType)
        type = TRY(session::window_type_from_query(*input.windowType));
    const auto turn = drags.turn.lock();
    end_earlier_drag(drags);
    const auto source = drags.desktop.report(window_label(input.fromWindowId));
    // The spare is used only for a connection window or when no type was asked for. Other types go
    // without one.
    auto taken = !type || type == session::WindowType::connection ? spare.take() : std::nullopt;
    auto [id, tab] = TRY(move_to_new_window(drags, input, type, taken));

    const Point pointer{input.screenX, input.screenY};
    Carrier floating{.id = id, .tab_offset = {input.tabOffsetX, input.tabOffsetY}};
    floating.deferred = DeferredWindowParams{.label = floating.label(),
                                             .url = TRY(detached_window_url(id, input.windowType)),
                                             .corner = floating.corner_at(pointer),
                                             .width = input.windowWidth,
                                             .height = input.windowHeight,
                                             .background_color = input.backgroundColor};
    // The spare is already built, so it is marked as open but still hidden, and the first moves
    // show it after the short wait. If keep() gives false, the window stays a plan under the same
    // label and is built during the drag.
    if (taken && taken->keep()) {
        floating.is_opened = floating.is_show_pending = true;
        drags.desktop.adopt(*floating.deferred);
        drags.desktop.send(floating.label(), spare_adopted, {WipedString("null")});
    }
    {
        // The block ends the lock before preflight, which takes it again. The order of the two
        // calls matters: start_local_reorder clears the whole coordinator, and would wipe a
        // floating window set before it.
        const auto coordinator = drags.coordinator.lock();
        coordinator->start_local_reorder(std::move(tab), input.fromWindowId, input.allowMixedTabs, pointer,
                                         input.grabOffsetX);
        coordinator->enter_floating_window(std::move(floating));
    }
    const bool is_ghost = preflight(drags, pointer, id);
    // The scale is that of the window the tab came from, or 1 if that window gave no report.
    spawn_poll_thread(drags, source ? source->scaleFactor : 1);
    log::info("[drag::commands] drag_detach_tab: window_id={}, ghost_at_start={}, tab={}", id, is_ghost,
              input.tabId);
    return id;
}

Result<void, std::string> drag_cancel(Drags& drags) {
    log::info("[drag::commands] drag_cancel");
    const auto turn = drags.turn.lock();
    cancel_drag(drags);
    return {};
}

void register_commands(shell::Commands& commands) {
    commands.add("drag_start", drag_start);
    commands.add("drag_detach_tab", drag_detach_tab);
    commands.add("drag_cancel", drag_cancel);
    commands.add("drag_set_pane_placement", drag_set_pane_placement);

    declare_events<DragGhostEnterPayload, DragGhostUpdatePayload, DragGhostExitPayload, DragPaneEnterPayload,
                   DragPanePayload, DragPaneExitPayload, DragEndPayload, DragSourceEmptyPayload>(commands);
    // This event has no payload type with a name of its own, so it is declared by hand. It is sent
    // with "null" as its payload.
    commands.declare_event<std::monostate>(std::string(spare_adopted));
}

} // namespace velith::ui::drag
