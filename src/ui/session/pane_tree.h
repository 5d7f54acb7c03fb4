#pragma once

#include "ui/session/types.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A tab's panes are the leaves of a tree. Leaf order is depth first, the first child before the second. A
// function that returns false has changed nothing.
namespace velith::ui::session {

void collect_leaves(const PaneNode& node, std::vector<std::string>& tab_ids);
std::vector<std::string> leaves(const PaneNode& node);
bool contains(const PaneNode& node, std::string_view tab_id);

// Divides the target's pane in two equal halves.
bool split(PaneNode& root, std::string_view target, std::string new_tab_id, SplitOrientation orientation,
           bool new_first, std::string split_id);

struct Remainder {
    std::optional<std::string> neighbour; // the pane that owns the layout next, if the one taken out did
    std::optional<PaneNode> tree;
};

// What is left of the tree without the tab's pane; nothing when the tab has no pane in it.
std::optional<Remainder> without(const PaneNode& root, std::string_view tab_id);

double clamp_ratio(double ratio);
bool set_ratio(PaneNode& root, std::string_view split_id, double ratio);

// How many panes stand in one line along the orientation.
std::size_t count_along(const PaneNode& node, SplitOrientation orientation);

void swap_leaves(PaneNode& root, const std::string& a, const std::string& b);
bool replace_leaf(PaneNode& root, std::string_view target, PaneNode replacement);
// The target and the incoming pane share the target's place half and half.
bool insert_beside(PaneNode& root, std::string_view target, PaneNode incoming, DropSide side,
                   std::string split_id);
// Puts the incoming pane along one edge of the whole. Beside n panes in a line it gets 1/(n + 1) of the width
// or height.
PaneNode with_edge(PaneNode whole, PaneNode incoming, DropSide side, std::string split_id);
PaneNode pair(PaneNode existing, PaneNode incoming, DropSide side, std::string split_id, double share);

// Whether a tab of this type can be a pane, or be divided into panes.
bool can_dock(TabType type);
bool can_dock(const std::map<std::string, Tab>& tabs, const std::vector<std::string>& tab_ids);

} // namespace velith::ui::session
