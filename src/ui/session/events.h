#pragma once

#include "ui/session/types.h"
#include "utils/json_reader.h"

#include <string_view>

// The events that tell every window of a change to the session model. They carry the version that the model
// has after the change. A null window id means the main window.
namespace velith::ui::session {

struct WindowCreated {
    static constexpr std::string_view name = "session-window-created";
    Window window;
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(WindowCreated, (), (window, version))

struct WindowTypeSet {
    static constexpr std::string_view name = "session-window-type-set";
    Window window;
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(WindowTypeSet, (), (window, version))

struct WindowClosed {
    static constexpr std::string_view name = "session-window-closed";
    std::string windowId;
    std::vector<std::string> tabIds; // those that went with it, panes too
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(WindowClosed, (), (windowId, tabIds, version))

struct TabCreated {
    static constexpr std::string_view name = "session-tab-created";
    Tab tab;
    std::optional<std::string> windowId;
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(TabCreated, (), (tab, windowId, version))

struct TabUpdated {
    static constexpr std::string_view name = "session-tab-updated";
    Tab tab;
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(TabUpdated, (), (tab, version))

struct TabClosed {
    static constexpr std::string_view name = "session-tab-closed";
    std::string tabId;
    json::Omitted<std::optional<std::string>> windowId; // absent for a pane that was closed with its tab
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(TabClosed, (), (tabId, windowId, version))

struct ActiveTabChanged {
    static constexpr std::string_view name = "session-active-tab-changed";
    std::optional<std::string> windowId;
    std::optional<std::string> tabId;
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(ActiveTabChanged, (), (windowId, tabId, version))

struct TabReordered {
    static constexpr std::string_view name = "session-tab-reordered";
    std::optional<std::string> windowId;
    std::string tabId;
    json::Length newIndex; // as requested; a number past the end means the end
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(TabReordered, (), (windowId, tabId, newIndex, version))

struct TabMoved {
    static constexpr std::string_view name = "session-tab-moved";
    std::string tabId;
    std::optional<std::string> fromWindowId;
    std::optional<std::string> toWindowId;
    std::optional<json::Length> index; // as requested; without one the tab goes to the end
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(TabMoved, (), (tabId, fromWindowId, toWindowId, index, version))

struct PanesChanged {
    static constexpr std::string_view name = "session-panes-changed";
    std::vector<Window> windows;
    std::vector<Tab> tabs;
    std::vector<std::string> removedTabIds;
    std::uint64_t version = 0;
};
BOOST_DESCRIBE_STRUCT(PanesChanged, (), (windows, tabs, removedTabIds, version))

} // namespace velith::ui::session
