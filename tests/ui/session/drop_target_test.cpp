/*
 * Checks where a dragged tab would land and how the request to detach a tab is read. Two tests run
 * tables of drags over the windows of two_windows(): the first has no earlier position to go by,
 * the second starts from a previous index and shows how the target lags behind the pointer. The
 * last reads the same request from a JSON object and from an array.
 */
#include "ui/session/drop_target.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::ui::session {
namespace {

// Tabs are placed in the same coordinates as windows, not relative to them: the window at x 200
// has its first tab at 200.
WindowBounds bounds(double x, double y, std::vector<TabPosition> tabs) {
    return {.x = x, .y = y, .width = 400, .height = 300, .tabBarHeight = 40, .tabPositions = std::move(tabs)};
}

// The main window with three tabs, and a second one lower and further right that covers a part of it.
SessionState two_windows() {
    SessionState state;
    state.windows = {{"main", {.label = "main", .tabIds = {"a", "b", "c"}}},
                     {"W", {.id = "W", .label = "detached-W", .tabIds = {"w"}}}};
    // Main's tabs are out of order on purpose, and "gone" and "closed" have bounds but no tab or
    // window in the state. If "gone" counted, a pointer at 40 would be past its middle, 5, and
    // give index 1 instead of 0.
    state.bounds = {
        {"main", bounds(0, 0, {{"c", 200, 100}, {"gone", 0, 10}, {"a", 0, 100}, {"b", 100, 100}})},
        {"W", bounds(200, 20, {{"w", 200, 100}})},
        {"closed", bounds(0, 0, {{"a", 0, 100}})}};
    return state;
}

TEST(DropTarget, IsTheWindowUnderThePointerAndAPlaceInItsStrip) {
    const auto state = two_windows();
    const DropTarget page_of_main{.isOverTabBar = false};
    const DropTarget page_of_w{.windowId = "W"};
    // A null window stands for the main one.
    const auto strip = [](const char* window, std::size_t index) {
        return DropTarget{window ? std::optional<std::string>(window) : std::nullopt, true, index};
    };

    // The index is the number of tabs whose middle is left of the pointer. Main's middles are 50,
    // 150 and 250, so 160 gives 2, and with a grab offset of 120 it gives 0, as 160 - 120 = 40.
    // The strips span y 0 to 40 and 20 to 60, with middles 20 and 40, so y 21 is nearer to main's
    // and 39 to W's. W's far edges, 200 + 400 and 20 + 300, still belong to it.
    const struct {
        DragState drag;
        std::optional<DropTarget> expected;
    } cases[] = {
        {{.pointer_x = 40, .pointer_y = 20}, strip(nullptr, 0)},
        {{.pointer_x = 160, .pointer_y = 20}, strip(nullptr, 2)},
        {{.pointer_x = 160, .pointer_y = 20, .grab_offset = 120}, strip(nullptr, 0)},
        {{.pointer_x = 0, .pointer_y = 41}, page_of_main},
        {{.pointer_x = 400, .pointer_y = 300}, page_of_w}, // the main window's corner is under the other one
        {{.pointer_x = 600, .pointer_y = 320}, page_of_w},
        {{.pointer_x = 601, .pointer_y = 320}, std::nullopt},
        // Both strips are under the pointer: the nearer one, but never rather the one that the tab is from.
        {{.pointer_x = 300, .pointer_y = 21}, strip(nullptr, 3)},
        {{.pointer_x = 300, .pointer_y = 39}, strip("W", 1)},
        {{.pointer_x = 300, .pointer_y = 39, .dragged_tab_id = "w"}, strip(nullptr, 3)},
        {{.pointer_x = 300, .pointer_y = 45}, strip("W", 1)},
    };

    for (const auto& [drag, expected] : cases)
        EXPECT_EQ(calculate_drop_target_from_bounds(state, drag, {"main", "detached-W"}), expected)
            << drag.pointer_x << ", " << drag.pointer_y;
    // Only windows whose labels are passed in can be hit. Without W, the same point falls to
    // main's strip, and with no labels there is no target.
    EXPECT_EQ(calculate_drop_target_from_bounds(state, {.pointer_x = 300, .pointer_y = 39}, {"main"}),
              strip(nullptr, 3));
    EXPECT_FALSE(calculate_drop_target_from_bounds(state, {}, {}));
    EXPECT_EQ(json::to_text(strip(nullptr, 3)), R"({"windowId":null,"isOverTabBar":true,"insertIndex":3})");
}

TEST(DropTarget, MovesOneStepAtATimeAndOnlyWellPastATabAndCatchesUpAtRest) {
    const auto state = two_windows();

    // The line between index 1 and 2 is at 150. Going left, 144 keeps index 2 and 143 gives 1;
    // going right, 156 keeps 1 and 157 gives 2. A jump from 10 to 199 still moves one step, to 1.
    // At rest the index goes straight to its place, as from 0 to 3 at 290, but 156 remains too
    // close to the line to change it.
    const struct {
        std::size_t index;
        double from, to;
        std::size_t expected;
    } cases[] = {
        {2, 150, 144, 2}, {2, 150, 143, 1}, {1, 150, 156, 1}, {1, 150, 157, 2}, {0, 10, 199, 1},
        {3, 199, 10, 2},  {1, 156, 156, 1}, {0, 20, 0, 0},    {0, 290, 290, 3}, {3, 10, 10, 0},
    };

    for (const auto& [index, from, to, expected] : cases) {
        DragState drag{.pointer_x = to,
                       .pointer_y = 10,
                       .previous_pointer_x = from,
                       .previous_window = "main",
                       .previous_index = index};
        EXPECT_EQ(calculate_drop_target_from_bounds(state, drag, {"main"})->insertIndex, expected)
            << index << ": " << from << " to " << to;
        // An index remembered from another window has no say, so 160 gives 2 at once, whatever the
        // row's index.
        drag.previous_window = "W";
        drag.pointer_x = 160;
        EXPECT_EQ(calculate_drop_target_from_bounds(state, drag, {"main"})->insertIndex, 2);
    }
}

TEST(DropTarget, ADetachedTabComesWithItsMeasures) {
    // The width is pasted in as raw JSON, so that a number out of range can be tried as well.
    const auto read = [](std::string_view width) {
        return json::read<DetachTabInput>(
            R"({"tabId":"a","screenX":1.5,"screenY":2,"tabOffsetX":0,"tabOffsetY":0,"grabOffsetX":3,"windowWidth":)" +
            std::string(width) +
            R"(,"windowHeight":600,"allowMixedTabs":false,"backgroundColor":"#102030"})");
    };
    ASSERT_TRUE(read("800"));
    EXPECT_EQ(read("800")->backgroundColor, (shell::Colour{16, 32, 48}));
    EXPECT_EQ(read("-1").error(), "invalid value: integer `-1`, expected u32");

    // In an array the fields go by position, so the optional ones that the object leaves out, the
    // second and the tenth, must be there as null.
    const auto listed = json::read<DetachTabInput>(R"(["a",null,1.5,2,0,0,3,800,600,null,false,"#102030"])");
    ASSERT_TRUE(listed);
    EXPECT_EQ(listed->windowHeight, 600);
    EXPECT_EQ(listed->backgroundColor, read("800")->backgroundColor);
}

} // namespace
} // namespace velith::ui::session
