#pragma once

#include "shell/colour.h"
#include "ui/session/types.h"

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

// Where a tab that is being dragged over the screen would land.
namespace velith::ui::session {

// How a page hands over a tab that leaves its window. Sizes and places are in logical pixels.
struct DetachTabInput {
    std::string tabId;
    std::optional<std::string> fromWindowId;
    double screenX = 0;
    double screenY = 0;
    double tabOffsetX = 0;
    double tabOffsetY = 0;
    double grabOffsetX = 0;
    std::uint32_t windowWidth = 0;
    std::uint32_t windowHeight = 0;
    std::optional<std::string> windowType;
    bool allowMixedTabs = false;
    std::optional<shell::Colour> backgroundColor;
};
BOOST_DESCRIBE_STRUCT(DetachTabInput, (),
                      (tabId, fromWindowId, screenX, screenY, tabOffsetX, tabOffsetY, grabOffsetX,
                       windowWidth, windowHeight, windowType, allowMixedTabs, backgroundColor))

struct DragState {
    double pointer_x = 0;
    double pointer_y = 0;
    double grab_offset = 0; // from the tab's left edge to the pointer
    std::string dragged_tab_id;
    // The pointer and the result of the previous hit test.
    std::optional<double> previous_pointer_x;
    std::optional<std::string> previous_window; // its key: the main window is "main" here
    std::optional<std::size_t> previous_index;
};

struct DropTarget {
    std::optional<std::string> windowId;
    bool isOverTabBar = false;
    std::optional<std::size_t> insertIndex;

    bool operator==(const DropTarget&) const = default;
};
BOOST_DESCRIBE_STRUCT(DropTarget, (), (windowId, isOverTabBar, insertIndex))

// Only windows whose label is among the live ones count. Nothing when none of them is under the pointer.
std::optional<DropTarget> calculate_drop_target_from_bounds(const SessionState& state, const DragState& drag,
                                                            const std::vector<std::string>& live_labels);

} // namespace velith::ui::session

namespace velith {

template <>
struct json::ReadAs<ui::session::DetachTabInput>
    : ui::session::ReadObjectOrArray<ui::session::DetachTabInput> {};

} // namespace velith
