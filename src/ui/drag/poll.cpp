/*
 * Runs a drag from a detached task that reads the pointer at intervals and hands each reading on
 * under the drag's turn. A reading ends the drag, cancels it, or updates the coordinator and
 * carries out the action it answers with. The loop stops when the button is up, when the drag was
 * finished elsewhere, or when the program stops.
 */
#include "ui/drag/poll.h"

#include "ui/drag/end.h"
#include "utils/log.h"
#include "utils/tasks.h"

namespace velith::ui::drag {

// False when the tab, or the window that carries it, was closed during the drag.
static bool is_still_carried(Drags& drags) {
    // The model is locked before the coordinator, the same order as in Drags::read_at; keep it so
    // that the two can't deadlock.
    const auto sessions = drags.model.lock();
    const auto coordinator = drags.coordinator.lock();
    return session::window_key_of(sessions->state(), coordinator->tab()->id) ==
           coordinator->floating.id.value_or("main");
}

void follow_pointer(Drags& drags, Point pointer, bool is_button_down, TickState& memory) {
    if (!is_button_down) {
        log::info("[drag::poll] Mouse released at ({}, {}) — ending drag", pointer.x, pointer.y);
        return handle_drag_end(drags, pointer);
    }
    if (!is_still_carried(drags))
        return cancel_drag(drags);
    const auto [target, corner, hover] = drags.read_at(pointer);
    const auto action = drags.coordinator.lock()->update_position_over_panes(target, corner, hover, pointer);
    execute_action(drags, action, memory);
}

static void poll(Drags& drags, double scale, const std::stop_token& drag, const std::stop_token& program) {
    using std::chrono::steady_clock;
    const auto pointer = drags.make_pointer();
    TickState memory;
    for (auto deadline = steady_clock::now(); !drag.stop_requested() && !program.stop_requested();) {
        const Point physical = pointer->get_global_cursor_position();
        const bool is_down = pointer->is_left_mouse_button_down();
        {
            const auto turn = drags.turn.lock();
            // The drag may have been finished while this task waited for the turn. The coordinator
            // may then hold no tab, which the next step reads without a check.
            if (drag.stop_requested())
                break;
            follow_pointer(drags, {physical.x / scale, physical.y / scale}, is_down, memory);
        }
        if (!is_down)
            return;
        // Readings that were missed are left out, not made up for.
        const auto now = steady_clock::now();
        // With an interval of 4 ms and a deadline of 100, a reading done at 101 waits 3 ms for
        // 104. One done at 110 moves the deadline to 110 and doesn't wait.
        deadline = std::max(deadline + drags.poll_interval, now);
        tasks::wait_for(program, deadline - now);
    }
    log::info("[drag::poll] Stop flag set — exiting");
}

void spawn_poll_thread(Drags& drags, double scale) {
    // Taken before the task starts, so a drag that ends before its first reading still stops it.
    const auto drag = drags.coordinator.lock()->stop_token();
    tasks::Task([&drags, scale, drag](std::stop_token program) {
        log::info("[drag::poll] Poll thread started");
        poll(drags, scale, drag, program);
        log::info("[drag::poll] Poll thread exiting");
    }).detach();
}

} // namespace velith::ui::drag
