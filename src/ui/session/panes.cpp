/*
 * Changes how tabs are divided into panes and tells the caller which records it touched. Most
 * operations first resolve a tab to its owner, the strip tab whose layout holds it, then edit a
 * copy of the layout or a pruned tree and store the result in the owner, or in the tab that takes
 * its place. Closing a pane and moving it to a strip both start by extracting it, while a drop
 * either docks a strip tab into another tab's layout or rearranges a pane inside its own. A layout
 * is stored only while it has at least two panes, so a tab without one counts as a single leaf of
 * itself.
 */
#include "ui/session/panes.h"

#include "ui/session/tab_strip.h"
#include "utils/text.h"

#include <algorithm>
#include <cmath>
#include <fmt/core.h>
#include <utility>

namespace velith::ui::session {

namespace {

// Compared with the number of leaves a layout would have after the change, not before it.
constexpr std::size_t most_panes = 16;

// Keeps the order of first insertion. The search is linear.
void add_once(std::vector<std::string>& ids, const std::string& id) {
    if (std::ranges::find(ids, id) == ids.end())
        ids.push_back(id);
}

// The format string is checked against its arguments at compile time. The result converts to any
// Result with a UiError, whatever its value type.
template <class... Arguments>
std::unexpected<UiError> refuse(fmt::format_string<Arguments...> reason, Arguments&&... arguments) {
    return Fail(UiError::InvalidTabState(fmt::format(reason, std::forward<Arguments>(arguments)...)));
}

// The pointer leads into a std::map node, so it stays valid while other tabs are added or erased,
// until this entry itself is erased.
Result<Tab*, UiError> tab(SessionState& state, const std::string& id) {
    const auto found = state.tabs.find(id);
    if (found == state.tabs.end())
        return Fail(UiError::TabNotFound(id));
    return &found->second;
}

// Fails for a tab that is in the state but in no strip and in no layout of a strip tab, which is
// how extract_pane leaves one.
Result<Owner, UiError> owner_of(const SessionState& state, const std::string& tab_id) {
    auto owner = find_owner(state, tab_id);
    if (!owner)
        return refuse("Tab {} is in no window", tab_id);
    return *std::move(owner);
}

std::unexpected<UiError> not_a_pane(const std::string& tab_id, const std::string& owner) {
    return refuse("Tab {} is not a pane of {}", tab_id, owner);
}

Result<void, UiError> check_room(std::size_t panes) {
    if (panes > most_panes)
        return refuse("A tab holds at most {} panes", most_panes);
    return {};
}

// Copies the tree, so it can be changed or moved from without touching the tab. An unsplit tab
// gives one leaf with its own id.
PaneNode tree_of(const Tab& tab) {
    return tab.panes ? tab.panes->root : PaneLeaf{tab.id};
}

// Also a copy: callers edit it and write it back only once every step has succeeded. An unsplit
// tab starts with no name and with broadcast off.
PaneLayout layout_of(const Tab& tab) {
    return tab.panes ? *tab.panes : PaneLayout{PaneLeaf{tab.id}};
}

// A single pane needs no layout.
std::optional<PaneLayout> layout_from(std::optional<PaneNode> tree, bool broadcast,
                                      std::optional<std::string> name) {
    // The name and the broadcast flag are dropped here along with the layout. A caller that wants
    // to keep the name must save it first, as extract_pane does.
    if (!tree || std::holds_alternative<PaneLeaf>(*tree))
        return std::nullopt;
    return PaneLayout{*std::move(tree), broadcast, std::move(name)};
}

} // namespace

void PaneChange::window(const std::string& key) {
    add_once(windows, key);
}

void PaneChange::tab(const std::string& id) {
    add_once(tabs, id);
}

// Looks only at the strips, so a pane inside another tab gives nothing. place_pane relies on this
// to tell a strip tab from a pane.
std::optional<std::string> window_key_of(const SessionState& state, const std::string& tab_id) {
    for (const auto& [key, window] : state.windows)
        if (lists(window, tab_id))
            return key;
    return std::nullopt;
}

// The strips are searched first, because an owner is also a leaf of its own layout. Only then are
// the layouts searched. If the tab that holds the layout is in no strip, the pane has no owner
// either.
std::optional<Owner> find_owner(const SessionState& state, const std::string& tab_id) {
    if (auto window = window_key_of(state, tab_id))
        return Owner{tab_id, *std::move(window)};
    for (const auto& [id, tab] : state.tabs)
        if (tab.panes && contains(tab.panes->root, tab_id)) {
            auto window = window_key_of(state, id);
            return window ? std::optional(Owner{id, *std::move(window)}) : std::nullopt;
        }
    return std::nullopt;
}

std::optional<std::string> resolve_active(const SessionState& state, const std::string& window,
                                          const std::string& tab_id) {
    auto owner = find_owner(state, tab_id);
    return owner && owner->window == window ? std::optional(std::move(owner->tab_id)) : std::nullopt;
}

// Empty for an unknown tab, for an unsplit one and for a pane that is not the owner, since the
// layout is kept with the owner alone.
std::vector<std::string> pane_tab_ids(const SessionState& state, const std::string& tab_id) {
    const auto tab = state.tabs.find(tab_id);
    if (tab == state.tabs.end() || !tab->second.panes)
        return {};
    auto ids = leaves(tab->second.panes->root);
    std::erase(ids, tab_id);
    return ids;
}

// The new tab joins the layout of the owner, even when the divided tab is just one of its panes.
// It gets a record among the tabs but no place in a strip.
Result<PaneChange, UiError> split_pane(SessionState& state, const std::string& tab_id,
                                       SplitOrientation orientation, bool new_first, Tab new_tab,
                                       std::string split_id) {
    const Tab* divided = TRY(tab(state, tab_id));
    const auto owner = TRY(owner_of(state, tab_id));
    Tab* owner_tab = TRY(tab(state, owner.tab_id));
    if (!can_dock(divided->type) || !can_dock(owner_tab->type))
        return refuse("Only terminal, SFTP and new tabs can be split");
    if (!can_dock(new_tab.type))
        return refuse("A pane holds a terminal, SFTP or new tab");
    if (state.tabs.contains(new_tab.id))
        return Fail(UiError::TabCreationFailed(fmt::format("Tab {} already exists", new_tab.id)));
    auto layout = layout_of(*owner_tab);
    // One is added for the new pane: with 15 panes the split makes 16 and passes, with 16 it would
    // make 17 and is refused.
    TRY(check_room(leaves(layout.root).size() + 1));
    if (!split(layout.root, tab_id, new_tab.id, orientation, new_first, std::move(split_id)))
        return not_a_pane(tab_id, owner.tab_id);

    // The ids are copied here because new_tab is moved from below.
    PaneChange change{.tabs = {owner.tab_id, new_tab.id}};
    owner_tab->panes = std::move(layout);
    state.tabs.emplace(new_tab.id, std::move(new_tab));
    return change;
}

// If the pane is the owner itself, the neighbour named by the tree becomes the heir: it takes over
// the layout, the place in the strip and, if the owner was active, the activation. Otherwise the
// owner is its own heir and the strip stays as it is.
Result<Extraction, UiError> extract_pane(SessionState& state, const std::string& tab_id) {
    const Tab* pane = TRY(tab(state, tab_id));
    auto owner = TRY(owner_of(state, tab_id));
    Tab* owner_tab = TRY(tab(state, owner.tab_id));
    if (!owner_tab->panes)
        return refuse("Tab {} is not split", tab_id);
    auto rest = without(owner_tab->panes->root, tab_id);
    if (!rest)
        return refuse("Tab {} is not a pane", tab_id);
    Tab* heir = owner_tab;
    if (pane == owner_tab) {
        if (!rest->neighbour)
            return refuse("Tab {} has no other pane", tab_id);
        heir = TRY(tab(state, *rest->neighbour));
    }

    Window& window = state.windows.at(owner.window);
    const auto position = position_in(window, owner.tab_id);
    PaneChange change;
    // The old layout is taken out before the heir gets the rest, since both may be the same tab.
    // Clearing afterwards would wipe the new layout.
    const auto old = *std::exchange(owner_tab->panes, std::nullopt);
    heir->panes = layout_from(std::move(rest->tree), old.broadcast, old.name);
    // With one pane left there is no layout to carry the name, so it becomes the title. If A owns
    // the panes A and B under a name and A is taken out, B ends up unsplit with that name as its
    // title.
    if (!heir->panes && old.name)
        heir->title = *old.name;
    if (heir != owner_tab) {
        // Replaced in place, so the strip keeps its length and the position stays right for
        // move_pane_to_tab.
        window.tabIds[position] = heir->id;
        if (window.activeTabId == tab_id)
            window.activeTabId = heir->id;
        change.window(owner.window);
        change.tab(tab_id);
    }
    change.tab(heir->id);
    return Extraction{std::move(change), std::move(owner), position};
}

Result<PaneChange, UiError> close_pane(SessionState& state, const std::string& tab_id) {
    auto change = TRY(extract_pane(state, tab_id)).change;
    state.tabs.erase(tab_id);
    // Extraction lists the tab as changed when it was the owner. A tab that is gone must be
    // reported only as removed.
    std::erase(change.tabs, tab_id);
    change.removed_tabs.push_back(tab_id);
    return change;
}

// The window is looked up before the extraction, so an unknown one is refused while the pane is
// still in its layout. The iterator stays valid because extraction adds and removes no windows.
Result<PaneChange, UiError> move_pane_to_tab(SessionState& state, const std::string& tab_id,
                                             const std::string& window, std::optional<std::size_t> index) {
    const auto target = state.windows.find(window);
    if (target == state.windows.end())
        return Fail(UiError::WindowNotFound(window));
    auto [change, owner, position] = TRY(extract_pane(state, tab_id));
    // Without an index the tab lands right after the one it came from: with the owner at 2 it goes
    // to 3. In another window it goes to the end.
    if (!index && window == owner.window)
        index = position + 1;
    insert_into(target->second, tab_id, index);
    target->second.activeTabId = tab_id;
    change.window(owner.window);
    change.window(window);
    change.tab(tab_id);
    return change;
}

namespace {

const std::string& target_of(const PanePlacement& placement) {
    return std::visit([](const auto& place) -> const std::string& { return place.target; }, placement);
}

// Puts the node where the placement says; false when the target has no pane here.
bool put(PaneNode& root, PaneNode incoming, const PanePlacement& placement, std::string split_id) {
    if (const auto* beside = std::get_if<PlaceBeside>(&placement))
        return insert_beside(root, beside->target, std::move(incoming), beside->side, std::move(split_id));
    if (const auto* edge = std::get_if<PlaceAtEdge>(&placement)) {
        // The target is not looked up here, as the edge belongs to the whole tree. That is why
        // this case cannot fail.
        root = with_edge(std::move(root), std::move(incoming), edge->side, std::move(split_id));
        return true;
    }
    // Only a swap is left, and only dock brings one here. The incoming tree, possibly of several
    // panes, takes the place of the target's leaf, and the split id goes unused.
    return replace_leaf(root, target_of(placement), std::move(incoming));
}

// A pane finds another place in its own layout.
Result<PaneChange, UiError> rearrange(SessionState& state, const std::string& dragged, const Owner& owner,
                                      PaneLayout layout, const PanePlacement& placement,
                                      std::string split_id) {
    // The dragged tab is either a pane in no strip or the owner itself. A pane of another tab is
    // refused here.
    if (TRY(owner_of(state, dragged)).tab_id != owner.tab_id)
        return refuse("A pane moves only within its own tab");
    const auto& target = target_of(placement);
    if (std::holds_alternative<PlaceBySwap>(placement)) {
        swap_leaves(layout.root, dragged, target);
    } else {
        // Taken out first and then put back, so the pane never stands in the tree twice. The
        // neighbour is ignored: the owner stays the owner even when its own pane moves.
        auto rest = without(layout.root, dragged);
        if (!rest || !rest->tree)
            return not_a_pane(dragged, owner.tab_id);
        if (!put(*rest->tree, PaneLeaf{dragged}, placement, std::move(split_id)))
            return not_a_pane(target, owner.tab_id);
        layout.root = *std::move(rest->tree);
    }
    state.tabs.at(owner.tab_id).panes = layout_from(std::move(layout.root), layout.broadcast, layout.name);
    return PaneChange{.tabs = {owner.tab_id}};
}

// A tab leaves its strip and becomes one or more panes of the owner's layout.
Result<PaneChange, UiError> dock(SessionState& state, const std::string& dragged, const std::string& from,
                                 const Owner& owner, PaneLayout layout, const PanePlacement& placement,
                                 std::string split_id) {
    // Only the tree comes along. The name and broadcast flag of the dragged tab's own layout are
    // lost, and those of the receiving layout stay.
    auto tree = tree_of(state.tabs.at(dragged));
    const auto incoming = leaves(tree);
    for (const auto& id : incoming)
        if (!can_dock(TRY(tab(state, id))->type))
            return refuse("A pane holds a terminal, SFTP or new tab");
    TRY(check_room(leaves(layout.root).size() + incoming.size()));
    const auto& target = target_of(placement);
    if (!put(layout.root, std::move(tree), placement, std::move(split_id)))
        return not_a_pane(target, owner.tab_id);

    Window& source = state.windows.at(from);
    Window& home = state.windows.at(owner.window);
    // Looked up before the strip changes: in a swap with the owner the dragged tab stands there twice for a
    // moment.
    const auto position = position_in(source, dragged);
    PaneChange change;
    auto new_owner = owner.tab_id;
    // In a swap the target takes the dragged tab's place in the source strip. If the target was
    // the owner, the dragged tab also takes over its place and the layout. With the strip [A, B]
    // and A dropped on B, it becomes [A, A] and then [B, A].
    if (std::holds_alternative<PlaceBySwap>(placement)) {
        if (target == owner.tab_id) {
            home.tabIds[position_in(home, target)] = dragged;
            new_owner = dragged;
        }
        source.tabIds[position] = target;
        change.tab(target);
    } else {
        source.tabIds.erase(source.tabIds.begin() + static_cast<std::ptrdiff_t>(position));
    }
    const auto left = source.tabIds.size();
    // The tab now at the old position becomes active: the target after a swap, otherwise the next
    // one. If the last of three tabs left, position 2 is cut to 1. Within one window this is
    // skipped, because the new owner is activated below.
    if (from != owner.window && source.activeTabId == dragged)
        source.activeTabId = left ? std::optional(source.tabIds[std::min(position, left - 1)]) : std::nullopt;
    home.activeTabId = new_owner;
    change.window(from);
    change.window(owner.window);

    // They may have taken part in a broadcast where they were, but nobody has included them in this one.
    for (const auto& id : incoming)
        if (std::exchange(state.tabs.at(id).metadata.broadcastSession, std::nullopt))
            change.tab(id);
    // Both are cleared before the new owner, which is one of the two, gets the layout. In another
    // order the layout could be erased again or be held by two tabs.
    state.tabs.at(dragged).panes = std::nullopt;
    state.tabs.at(owner.tab_id).panes = std::nullopt;
    state.tabs.at(new_owner).panes = layout_from(std::move(layout.root), layout.broadcast, layout.name);
    change.tab(dragged);
    change.tab(owner.tab_id);
    change.tab(new_owner);
    return change;
}

} // namespace

Result<PaneChange, UiError> place_pane(SessionState& state, const std::string& tab_id,
                                       const PanePlacement& placement, std::string split_id) {
    const auto& target = target_of(placement);
    // Must come first: taking the pane out would take the target out with it.
    if (tab_id == target)
        return refuse("A pane cannot be dropped onto itself");
    TRY(tab(state, tab_id));
    TRY(tab(state, target));
    const auto owner = TRY(owner_of(state, target));
    const Tab* owner_tab = TRY(tab(state, owner.tab_id));
    if (!can_dock(owner_tab->type))
        return refuse("Only terminal, SFTP and new tabs can be split");

    // An owner dropped on one of its own panes does stand in a strip, but it is rearranged.
    // Docking it would put its tree into itself.
    const auto from = window_key_of(state, tab_id);
    if (from && tab_id != owner.tab_id)
        return dock(state, tab_id, *from, owner, layout_of(*owner_tab), placement, std::move(split_id));
    return rearrange(state, tab_id, owner, layout_of(*owner_tab), placement, std::move(split_id));
}

namespace {

// The pointer leads into the owner's record and is valid only while that tab keeps its layout.
struct OwnedLayout {
    std::string owner;
    PaneLayout* layout;
};

Result<OwnedLayout, UiError> layout_with(SessionState& state, const std::string& tab_id) {
    auto owner = find_owner(state, tab_id);
    if (!owner)
        return Fail(UiError::TabNotFound(tab_id));
    Tab* owner_tab = TRY(tab(state, owner->tab_id));
    if (!owner_tab->panes)
        return refuse("Tab {} is not split", tab_id);
    return OwnedLayout{std::move(owner->tab_id), &*owner_tab->panes};
}

} // namespace

Result<PaneChange, UiError> set_pane_name(SessionState& state, const std::string& tab_id,
                                          const std::optional<std::string>& name) {
    auto [owner, layout] = TRY(layout_with(state, tab_id));
    const auto trimmed = text::trim(name ? std::string_view(*name) : "");
    // A missing name, or one with nothing left after trimming, removes the name.
    layout->name = trimmed.empty() ? std::nullopt : std::optional<std::string>(trimmed);
    return PaneChange{.tabs = {owner}};
}

Result<PaneChange, UiError> set_pane_ratio(SessionState& state, const std::string& tab_id,
                                           const std::string& split_id, double ratio) {
    // NaN and the infinities are refused before the layout is looked up.
    if (!std::isfinite(ratio))
        return refuse("Invalid split ratio: {}", ratio);
    auto [owner, layout] = TRY(layout_with(state, tab_id));
    if (!set_ratio(layout->root, split_id, ratio))
        return refuse("No split {} in tab {}", split_id, owner);
    return PaneChange{.tabs = {owner}};
}

// Changes the flag of the layout only. The broadcastSession of each pane stays as it is.
Result<PaneChange, UiError> set_pane_broadcast(SessionState& state, const std::string& tab_id, bool enabled) {
    auto [owner, layout] = TRY(layout_with(state, tab_id));
    layout->broadcast = enabled;
    return PaneChange{.tabs = {owner}};
}

} // namespace velith::ui::session
