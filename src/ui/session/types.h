#pragma once

#include "ui/session/object_or_array.h"
#include "utils/json_text.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

// Which windows are open, which tabs each shows, and how a tab is divided into panes. Ids are UUIDs; the main
// window alone has none and is kept under "main".
namespace velith::ui::session {

enum class TabType : std::uint8_t { ssh, sftp, welcome, file_editor, settings, page };
enum class TabStatus : std::uint8_t { connecting, connected, disconnected, error };
enum class WindowType : std::uint8_t { connection, file_editor, mixed };
enum class SplitOrientation : std::uint8_t { row, column };
enum class DropSide : std::uint8_t { left, right, top, bottom };

struct Window {
    std::optional<std::string> id;
    std::string label;
    std::vector<std::string> tabIds; // in the order of the tab strip
    std::optional<std::string> activeTabId;
    std::int64_t createdAt = 0; // in seconds
    WindowType windowType = WindowType::connection;
};
BOOST_DESCRIBE_STRUCT(Window, (), (id, label, tabIds, activeTabId, createdAt, windowType))

struct PaneLeaf {
    std::string tabId;
};
BOOST_DESCRIBE_STRUCT(PaneLeaf, (), (tabId))

struct PaneSplit;
using PaneNode = std::variant<PaneLeaf, PaneSplit>;

struct PaneSplit {
    std::string id;
    SplitOrientation orientation = SplitOrientation::row;
    double ratio = 0.5; // what the first child has of the width or height
    std::unique_ptr<PaneNode> first;
    std::unique_ptr<PaneNode> second;

    PaneSplit() = default;
    PaneSplit(std::string id, SplitOrientation orientation, double ratio, PaneNode first, PaneNode second);
    PaneSplit(const PaneSplit& other);
    PaneSplit(PaneSplit&&) = default;
    PaneSplit& operator=(PaneSplit&&) = default;

    PaneSplit& operator=(const PaneSplit& other) { return *this = PaneSplit(other); }
};
BOOST_DESCRIBE_STRUCT(PaneSplit, (), (id, orientation, ratio, first, second))

// How a tab is divided into panes, each of which is a Tab too. The one that stands in the window's tab strip
// is the owner, and holds this layout.
struct PaneLayout {
    PaneNode root;
    bool broadcast = false; // what is typed into one terminal goes to all
    std::optional<std::string> name;
};
BOOST_DESCRIBE_STRUCT(PaneLayout, (), (root, broadcast, name))

// What the page keeps with a tab. The back end only stores it.
struct TabMetadata {
    std::optional<std::string> hostname;
    std::optional<std::string> username;
    std::optional<std::uint16_t> port;
    std::optional<std::string> errorMessage;
    std::optional<std::string> remoteHome;
    std::optional<std::string> currentDirectory;
    std::optional<std::string> localCurrentDirectory;
    std::optional<std::string> privilegeMode;
    std::optional<std::string> elevatedVia;
    std::optional<std::string> remotePath;
    std::optional<std::string> fileSessionId;
    std::optional<std::string> settingsSection;
    std::optional<std::string> page;
    std::optional<std::string> hostIcon;
    std::optional<std::string> followedSessionId;
    std::optional<std::string> destination;
    std::optional<std::string> knownDestination;
    std::optional<std::string> connectionNotice;
    std::optional<std::string> focusedPane;      // the id of the pane that has the keyboard
    std::optional<std::string> broadcastSession; // with which the pane takes part in its tab's broadcast
};
BOOST_DESCRIBE_STRUCT(TabMetadata, (),
                      (hostname, username, port, errorMessage, remoteHome, currentDirectory,
                       localCurrentDirectory, privilegeMode, elevatedVia, remotePath, fileSessionId,
                       settingsSection, page, hostIcon, followedSessionId, destination, knownDestination,
                       connectionNotice, focusedPane, broadcastSession))

struct Tab {
    std::string id;
    std::string title;
    TabType type = TabType::ssh;
    TabStatus status = TabStatus::connecting;
    std::optional<std::string> sshSessionId;
    std::optional<std::string> sftpSessionId;
    std::optional<std::string> hostId;
    TabMetadata metadata;
    std::int64_t createdAt = 0; // in seconds
    std::optional<PaneLayout> panes;
};
BOOST_DESCRIBE_STRUCT(Tab, (),
                      (id, title, type, status, sshSessionId, sftpSessionId, hostId, metadata, createdAt,
                       panes))

struct CreateTabConfig {
    std::optional<std::string> id;
    std::string title;
    TabType tabType = TabType::ssh;
    TabStatus status = TabStatus::connecting;
    std::optional<std::string> hostId;
    std::optional<std::string> sshSessionId;
    std::optional<std::string> sftpSessionId;
    TabMetadata metadata;
};
BOOST_DESCRIBE_STRUCT(CreateTabConfig, (),
                      (id, title, tabType, status, hostId, sshSessionId, sftpSessionId, metadata))

// What is absent stays as it is. Metadata is replaced as a whole.
struct TabUpdates {
    std::optional<std::string> title;
    std::optional<TabType> tabType;
    std::optional<TabStatus> status;
    std::optional<std::string> sshSessionId;
    std::optional<std::string> sftpSessionId;
    std::optional<std::string> hostId;
    std::optional<TabMetadata> metadata;
};
BOOST_DESCRIBE_STRUCT(TabUpdates, (), (title, tabType, status, sshSessionId, sftpSessionId, hostId, metadata))

// Where a dragged tab or pane goes: next to the target, along an edge of the whole layout that the target is
// in, or to the target's place, while the target takes the place of the dragged one.
struct PlaceBeside {
    std::string target;
    DropSide side = DropSide::left;
};
BOOST_DESCRIBE_STRUCT(PlaceBeside, (), (target, side))

struct PlaceAtEdge {
    std::string target;
    DropSide side = DropSide::left;
};
BOOST_DESCRIBE_STRUCT(PlaceAtEdge, (), (target, side))

struct PlaceBySwap {
    std::string target;
};
BOOST_DESCRIBE_STRUCT(PlaceBySwap, (), (target))

using PanePlacement = std::variant<PlaceBeside, PlaceAtEdge, PlaceBySwap>;

struct TabPosition {
    std::string tabId;
    double x = 0;
    double width = 0;
};
BOOST_DESCRIBE_STRUCT(TabPosition, (), (tabId, x, width))

// Where a window and the tabs of its strip are on the screen, in logical pixels.
struct WindowBounds {
    double x = 0;
    double y = 0;
    double width = 0;
    double height = 0;
    double tabBarHeight = 0; // from the window's top edge to the bottom of its tab bar
    std::vector<TabPosition> tabPositions;
};
BOOST_DESCRIBE_STRUCT(WindowBounds, (), (x, y, width, height, tabBarHeight, tabPositions))

struct SessionState {
    std::map<std::string, Window> windows;
    std::map<std::string, Tab> tabs;            // those that stand in a strip, and the panes inside them
    std::uint64_t version = 0;                  // of windows and tabs
    std::map<std::string, WindowBounds> bounds; // by window; no page gets to see them
};
BOOST_DESCRIBE_STRUCT(SessionState, (), (windows, tabs, version))

} // namespace velith::ui::session

namespace velith {

template <>
struct json::ReadAs<ui::session::TabPosition> : ui::session::ReadObjectOrArray<ui::session::TabPosition> {};

template <>
struct json::ReadAs<ui::session::WindowBounds> : ui::session::ReadObjectOrArray<ui::session::WindowBounds> {};

template <>
inline constexpr auto json::words<ui::session::TabType> = [] {
    using enum ui::session::TabType;
    return std::to_array<Word<ui::session::TabType>>({{ssh, "ssh"},
                                                      {sftp, "sftp"},
                                                      {welcome, "welcome"},
                                                      {file_editor, "file-editor"},
                                                      {settings, "settings"},
                                                      {page, "page"}});
}();

template <>
inline constexpr auto json::words<ui::session::TabStatus> = [] {
    using enum ui::session::TabStatus;
    return std::to_array<Word<ui::session::TabStatus>>({{connecting, "connecting"},
                                                        {connected, "connected"},
                                                        {disconnected, "disconnected"},
                                                        {error, "error"}});
}();

template <>
inline constexpr auto json::words<ui::session::WindowType> = [] {
    using enum ui::session::WindowType;
    return std::to_array<Word<ui::session::WindowType>>(
        {{connection, "connection"}, {file_editor, "file-editor"}, {mixed, "mixed"}});
}();

template <>
inline constexpr auto json::words<ui::session::SplitOrientation> =
    std::to_array<Word<ui::session::SplitOrientation>>(
        {{ui::session::SplitOrientation::row, "row"}, {ui::session::SplitOrientation::column, "column"}});

template <>
inline constexpr auto json::words<ui::session::DropSide> = [] {
    using enum ui::session::DropSide;
    return std::to_array<Word<ui::session::DropSide>>(
        {{left, "left"}, {right, "right"}, {top, "top"}, {bottom, "bottom"}});
}();

template <>
inline constexpr json::Tags<2> json::tags<ui::session::PaneNode> = {"PaneNode", "kind", {"leaf", "split"}};

template <>
inline constexpr json::Tags<3> json::tags<ui::session::PanePlacement> = {
    "PanePlacement", "kind", {"beside", "edge", "swap"}};

} // namespace velith
