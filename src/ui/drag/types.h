#pragma once

#include "ui/session/drop_target.h"
#include "ui/session/types.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// What pages hear of a drag between windows. An event with a `targetWindow` goes to the window of that label
// alone; `windowX` and `windowY` are the pointer as seen from that window's corner, in logical pixels.
namespace velith::ui::drag {

struct DragGhostEnterPayload {
    static constexpr std::string_view name = "drag-ghost-enter";
    std::string targetWindow;
    session::Tab tabData;
    double windowX = 0;
    double windowY = 0;
    std::optional<std::size_t> insertIndex;
    double grabOffsetX = 0;
};
BOOST_DESCRIBE_STRUCT(DragGhostEnterPayload, (),
                      (targetWindow, tabData, windowX, windowY, insertIndex, grabOffsetX))

struct DragGhostUpdatePayload {
    static constexpr std::string_view name = "drag-ghost-update";
    std::string targetWindow;
    double windowX = 0;
    double windowY = 0;
    std::optional<std::size_t> insertIndex;

    bool operator==(const DragGhostUpdatePayload&) const = default;
};
BOOST_DESCRIBE_STRUCT(DragGhostUpdatePayload, (), (targetWindow, windowX, windowY, insertIndex))

struct DragGhostExitPayload {
    static constexpr std::string_view name = "drag-ghost-exit";
    std::string targetWindow;
};
BOOST_DESCRIBE_STRUCT(DragGhostExitPayload, (), (targetWindow))

struct DragPaneEnterPayload {
    static constexpr std::string_view name = "drag-pane-enter";
    std::string targetWindow;
    session::Tab tabData;
    double windowX = 0;
    double windowY = 0;
};
BOOST_DESCRIBE_STRUCT(DragPaneEnterPayload, (), (targetWindow, tabData, windowX, windowY))

struct DragPanePayload {
    static constexpr std::string_view name = "drag-pane-update";
    std::string targetWindow;
    double windowX = 0;
    double windowY = 0;

    bool operator==(const DragPanePayload&) const = default;
};
BOOST_DESCRIBE_STRUCT(DragPanePayload, (), (targetWindow, windowX, windowY))

struct DragPaneExitPayload {
    static constexpr std::string_view name = "drag-pane-exit";
    bool dropped = false; // the tab was dropped on a place in the panes; "drag-end" tells if it went there
    std::optional<std::string> tabId;
    std::string targetWindow;
};
BOOST_DESCRIBE_STRUCT(DragPaneExitPayload, (), (dropped, tabId, targetWindow))

// Goes to all windows, after everything else that belongs to the drag.
struct DragEndPayload {
    static constexpr std::string_view name = "drag-end";
    bool applied = false;
    std::optional<session::DropTarget> dropTarget;
    bool cancelled = false;
};
BOOST_DESCRIBE_STRUCT(DragEndPayload, (), (applied, dropTarget, cancelled))

// Tells all windows that a drag has taken the last tab out of one of them.
struct DragSourceEmptyPayload {
    static constexpr std::string_view name = "drag-source-empty";
    std::string windowId; // "main" for the main window
};
BOOST_DESCRIBE_STRUCT(DragSourceEmptyPayload, (), (windowId))

// Tells the spare window that a tab moves into it. The payload is null.
inline constexpr std::string_view spare_adopted = "spare-adopted";

} // namespace velith::ui::drag
