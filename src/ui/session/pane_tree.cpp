/*
 * Edits the layout of panes as a binary tree, in which a leaf names a tab and a split owns two
 * children. Insertion turns a leaf into a split, and removal puts the sibling in the place of the
 * split, so no split is left with one child. New splits are made by pair, which settles the ratio
 * as the first child's share. Functions that look for a target to edit in place return false if it
 * is missing; without leaves its tree alone and builds a new one.
 */
#include "ui/session/pane_tree.h"

#include <algorithm>
#include <utility>

namespace velith::ui::session {

PaneSplit::PaneSplit(std::string id, SplitOrientation orientation, double ratio, PaneNode first,
                     PaneNode second)
    : id(std::move(id)), orientation(orientation), ratio(ratio),
      first(std::make_unique<PaneNode>(std::move(first))),
      second(std::make_unique<PaneNode>(std::move(second))) {}

// A deep copy, as unique_ptr can't be copied. Both children must be there, so a split that was
// moved from can't be copied.
PaneSplit::PaneSplit(const PaneSplit& other)
    : PaneSplit(other.id, other.orientation, other.ratio, *other.first, *other.second) {}

void collect_leaves(const PaneNode& node, std::vector<std::string>& tab_ids) {
    if (const auto* split = std::get_if<PaneSplit>(&node)) {
        collect_leaves(*split->first, tab_ids);
        collect_leaves(*split->second, tab_ids);
    } else {
        tab_ids.push_back(std::get<PaneLeaf>(node).tabId);
    }
}

std::vector<std::string> leaves(const PaneNode& node) {
    std::vector<std::string> tab_ids;
    collect_leaves(node, tab_ids);
    return tab_ids;
}

bool contains(const PaneNode& node, std::string_view tab_id) {
    const auto* split = std::get_if<PaneSplit>(&node);
    return split ? contains(*split->first, tab_id) || contains(*split->second, tab_id)
                 : std::get<PaneLeaf>(node).tabId == tab_id;
}

// Gives the node rather than the leaf in it, so that a caller can put a whole split in its place.
static PaneNode* find_leaf(PaneNode& node, std::string_view tab_id) {
    if (auto* split = std::get_if<PaneSplit>(&node)) {
        auto* found = find_leaf(*split->first, tab_id);
        return found ? found : find_leaf(*split->second, tab_id);
    }
    return std::get<PaneLeaf>(node).tabId == tab_id ? &node : nullptr;
}

bool split(PaneNode& root, std::string_view target, std::string new_tab_id, SplitOrientation orientation,
           bool new_first, std::string split_id) {
    using enum DropSide;
    const auto side =
        orientation == SplitOrientation::row ? (new_first ? left : right) : (new_first ? top : bottom);
    return insert_beside(root, target, PaneLeaf{std::move(new_tab_id)}, side, std::move(split_id));
}

// Empty if the tab isn't in the tree; a Remainder with no tree if it was the only pane. Otherwise
// it also names the nearest pane of the sibling. With A beside a split of B and C, taking out A
// leaves that split and names B. Taking out C names B too, and keeps the outer split, id and ratio
// included, around A and B.
std::optional<Remainder> without(const PaneNode& root, std::string_view tab_id) {
    const auto* split = std::get_if<PaneSplit>(&root);
    if (!split)
        return std::get<PaneLeaf>(root).tabId == tab_id ? std::optional(Remainder()) : std::nullopt;

    auto rest = without(*split->first, tab_id);
    const bool was_first = rest.has_value();
    if (!rest)
        rest = without(*split->second, tab_id);
    if (!rest)
        return std::nullopt;

    const PaneNode& other = was_first ? *split->second : *split->first;
    if (!rest->tree) {
        const auto others = leaves(other);
        return Remainder{was_first ? others.front() : others.back(), other};
    }
    PaneNode first = was_first ? std::move(*rest->tree) : other;
    PaneNode second = was_first ? other : std::move(*rest->tree);
    rest->tree = PaneSplit(split->id, split->orientation, split->ratio, std::move(first), std::move(second));
    return rest;
}

double clamp_ratio(double ratio) {
    return std::clamp(ratio, 0.05, 0.95);
}

bool set_ratio(PaneNode& root, std::string_view split_id, double ratio) {
    auto* split = std::get_if<PaneSplit>(&root);
    if (!split)
        return false;
    if (split->id != split_id)
        return set_ratio(*split->first, split_id, ratio) || set_ratio(*split->second, split_id, ratio);
    split->ratio = clamp_ratio(ratio);
    return true;
}

// A split the other way counts as one: a row of A, B and a column of C and D gives 3.
std::size_t count_along(const PaneNode& node, SplitOrientation orientation) {
    const auto* split = std::get_if<PaneSplit>(&node);
    if (!split || split->orientation != orientation)
        return 1;
    return count_along(*split->first, orientation) + count_along(*split->second, orientation);
}

// Only the ids change places, so splits and ratios stay. a and b must not refer to ids inside this
// tree, which change during the walk.
void swap_leaves(PaneNode& root, const std::string& a, const std::string& b) {
    if (auto* split = std::get_if<PaneSplit>(&root)) {
        swap_leaves(*split->first, a, b);
        swap_leaves(*split->second, a, b);
        return;
    }
    auto& tab_id = std::get<PaneLeaf>(root).tabId;
    if (tab_id == a)
        tab_id = b;
    else if (tab_id == b)
        tab_id = a;
}

bool replace_leaf(PaneNode& root, std::string_view target, PaneNode replacement) {
    auto* leaf = find_leaf(root, target);
    if (leaf)
        *leaf = std::move(replacement);
    return leaf;
}

bool insert_beside(PaneNode& root, std::string_view target, PaneNode incoming, DropSide side,
                   std::string split_id) {
    auto* leaf = find_leaf(root, target);
    if (leaf)
        *leaf = pair(*leaf, std::move(incoming), side, std::move(split_id), 0.5);
    return leaf;
}

static SplitOrientation orientation_of(DropSide side) {
    return side == DropSide::left || side == DropSide::right ? SplitOrientation::row
                                                             : SplitOrientation::column;
}

PaneNode with_edge(PaneNode whole, PaneNode incoming, DropSide side, std::string split_id) {
    // Counted before whole is moved away. Docked to the right of two panes in a row, the newcomer
    // gets 1/3, and the ratio becomes 2/3.
    const auto panes = static_cast<double>(count_along(whole, orientation_of(side)));
    return pair(std::move(whole), std::move(incoming), side, std::move(split_id), 1 / (panes + 1));
}

PaneNode pair(PaneNode existing, PaneNode incoming, DropSide side, std::string split_id, double share) {
    // share is the newcomer's but ratio is the first child's, hence 1 - share when the newcomer
    // comes second. The flag is taken before the swap, after which the names no longer tell which
    // is which.
    const bool incoming_first = side == DropSide::left || side == DropSide::top;
    if (incoming_first)
        std::swap(existing, incoming);
    return PaneSplit(std::move(split_id), orientation_of(side),
                     clamp_ratio(incoming_first ? share : 1 - share), std::move(existing),
                     std::move(incoming));
}

bool can_dock(TabType type) {
    return type == TabType::ssh || type == TabType::sftp || type == TabType::welcome;
}

bool can_dock(const std::map<std::string, Tab>& tabs, const std::vector<std::string>& tab_ids) {
    // An empty list passes; an id without a stored tab doesn't.
    return std::ranges::all_of(tab_ids, [&](const auto& id) {
        const auto tab = tabs.find(id);
        return tab != tabs.end() && can_dock(tab->second.type);
    });
}

} // namespace velith::ui::session
