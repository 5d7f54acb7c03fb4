/*
 * Tests the drag coordinator by itself, with no windows, feeding it positions and reading the
 * action that it answers. The first test takes a new coordinator from one place to another for
 * each pair in a table, then finishes the drag and looks for leftovers. The second sends a row of
 * readings through one coordinator to see how long an insert index is held.
 */
#include "ui/drag/coordinator.h"

#include <gtest/gtest.h>

namespace velith::ui::drag {
namespace {

using namespace std::chrono_literals;
using enum DragAction::Kind;
using session::DropTarget;
using State = DragMachineState;

// "sa": the strip of the window a, "pa": its panes, "": the desktop. The floating window is f.
DragAction go(DragCoordinator& coordinator, std::string_view place) {
    if (place.empty())
        return coordinator.update_position_over_panes({}, {}, {}, {500, 300});
    const std::string id(place.substr(1));
    const bool is_strip = place[0] == 's';
    // The window's corner is at 100, 100 and the pointer at 500, 300 on the screen, so the pointer
    // is at 400, 200 within the window.
    return coordinator.update_position_over_panes(
        DropTarget{id, is_strip, 2}, {100, 100},
        is_strip ? std::nullopt : std::optional(PaneHover{window_label(id), {400, 200}}), {500, 300});
}

TEST(DragCoordinator, AnswersEachStepWithOneAction) {
    // Each row enters the first place and then checks the step to the second. When a window is
    // left, the action must name it, so that it can be told. The strip of f counts as desktop,
    // since f is the window being dragged.
    const struct {
        const char* from;
        const char* to;
        DragAction::Kind action;
        State state;
        std::optional<std::string> ghost_to_exit, pane_to_exit;
    } steps[] = {
        {"", "", MoveWindow, State::FloatingWindow},
        {"", "sf", MoveWindow, State::FloatingWindow},
        {"", "sa", GhostEnter, State::Ghost},
        {"", "pa", PaneEnter, State::PaneDock},
        {"sa", "sa", GhostUpdate, State::Ghost},
        {"sa", "sb", GhostSwitch, State::Ghost, "detached-a"},
        {"sa", "pa", PaneEnter, State::PaneDock, "detached-a"},
        {"sa", "", GhostExitAndMove, State::FloatingWindow, "detached-a"},
        {"pa", "sa", PaneExitGhostEnter, State::Ghost, {}, "detached-a"},
        {"pa", "pa", PaneUpdate, State::PaneDock},
        {"pa", "pb", PaneEnter, State::PaneDock, {}, "detached-a"},
        {"pa", "", PaneExitAndMove, State::FloatingWindow, {}, "detached-a"},
    };

    for (const auto& step : steps) {
        SCOPED_TRACE(std::string(step.from) + " to " + step.to);
        DragCoordinator coordinator;
        EXPECT_EQ(go(coordinator, step.to).kind, Nothing);
        coordinator.start_local_reorder({.id = "t"}, {}, false, {}, 0);
        // A reorder within a strip has no floating window yet, so positions still lead to nothing.
        EXPECT_EQ(go(coordinator, step.to).kind, Nothing);
        coordinator.enter_floating_window({.id = "f", .tab_offset = {20, 10}});
        go(coordinator, step.from);
        coordinator.set_pane_placement("detached-a", session::PlaceBySwap{"x"});

        const auto action = go(coordinator, step.to);
        const bool floats = step.state == State::FloatingWindow;
        EXPECT_EQ(action.kind, step.action);
        EXPECT_EQ(coordinator.state(), step.state);
        EXPECT_EQ(action.ghost_to_exit, step.ghost_to_exit);
        EXPECT_EQ(action.pane_to_exit, step.pane_to_exit);
        // Skips the letter for strip or panes. An empty place has none to skip, but it always
        // floats and never gets here.
        EXPECT_EQ(action.target, floats ? "" : window_label(step.to + 1));
        // The floating window hangs from the pointer by the offset in the tab: 500 - 20 and 300 -
        // 10.
        EXPECT_EQ(action.point, floats ? Point(480, 290) : Point(400, 200));

        // Taken before finish(), which stops this token and leaves a fresh one for the next drag.
        const auto stop = coordinator.stop_token();
        // A placement lasts only while the tab stays over the panes it was set for: one set before
        // entering or before leaving them is gone.
        EXPECT_EQ(coordinator.finish({}).placement.has_value(), step.action == PaneUpdate);
        EXPECT_TRUE(stop.stop_requested());
        EXPECT_FALSE(coordinator.stop_token().stop_requested());
        EXPECT_EQ(coordinator.state(), State::Idle);
    }
}

TEST(DragCoordinator, HoldsAnInsertIndexFor50Milliseconds) {
    // An index is held for 50 ms from when it was taken, not from the last reading: 3 is taken at
    // 50, so 4 is refused at 99 and taken at 100. A change of window, or from strip to panes and
    // back, counts at once, as at 101 to 103.
    const struct {
        std::chrono::milliseconds time;
        DropTarget candidate;
        std::optional<std::size_t> index;
    } readings[] = {
        {0ms, {"a", true, 2}, 2},  {49ms, {"a", true, 3}, 2},    {50ms, {"a", true, 3}, 3},
        {90ms, {"a", true, 3}, 3}, {99ms, {"a", true, 4}, 3},    {100ms, {"a", true, 4}, 4},
        {101ms, {{}, true, 0}, 0}, {102ms, {{}, false, {}}, {}}, {103ms, {{}, true, 1}, 1},
    };

    DragCoordinator coordinator;
    for (const auto& [time, candidate, index] : readings)
        EXPECT_EQ(coordinator.stabilize_drop_target(candidate, Instant(time))->insertIndex, index)
            << time.count();
}

} // namespace
} // namespace velith::ui::drag
