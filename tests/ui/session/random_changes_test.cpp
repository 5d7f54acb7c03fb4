/*
 * Drives the session model through 1500 random changes, stopping early at a failure, and checks
 * after each that the state is whole and the version has risen by one, or not at all if no event
 * was heard. change() draws its arguments from the current state and from names that don't exist,
 * so changes and refusals mix. Those that were heard are gathered in a Recording, along with
 * placements tried on a copy of the state before the model gets them. It is written out only when
 * VELITH_SESSION_RECORDING names a file.
 */
#include "model.h"
#include "utils/files.h"

#include <cstdlib>
#include <functional>
#include <random>
#include <set>

namespace velith::ui::session {
namespace {

// What must hold after every change, whatever it was.
void check(const SessionState& state) {
    // A multiset counts a tab that is listed twice as two, which the comparison of sizes at the
    // end needs; a set would hide it.
    std::multiset<std::string> places; // of tabs: each has one, in a strip or in a layout
    for (const auto& [key, window] : state.windows) {
        places.insert(window.tabIds.begin(), window.tabIds.end());
        // A window may have no active tab, but one that it names must be in its own strip.
        if (window.activeTabId)
            EXPECT_EQ(std::ranges::count(window.tabIds, *window.activeTabId), 1);
    }
    // Copied before the loop below adds panes to places, so it holds the tabs of strips alone.
    const std::set<std::string> in_strips(places.begin(), places.end());
    std::set<std::string> splits;
    // Both counts run over the layouts of all tabs, so the id of a split must differ from those in
    // other tabs too, not just in its own.
    std::size_t dividers = 0;
    const std::function<void(const PaneNode&)> visit = [&](const PaneNode& node) {
        if (const auto* split = std::get_if<PaneSplit>(&node)) {
            // Kind 13 of change() also asks for the ratio 0, which must never be stored as it is.
            EXPECT_TRUE(split->ratio >= 0.05 && split->ratio <= 0.95);
            splits.insert(split->id);
            ++dividers;
            visit(*split->first);
            visit(*split->second);
        }
    };
    for (const auto& [id, tab] : state.tabs) {
        EXPECT_EQ(tab.id, id);
        if (!tab.panes)
            continue;
        // Only a tab that stands in a strip may own a layout; a pane of another tab can't have
        // one.
        EXPECT_TRUE(in_strips.contains(id));
        const auto panes = leaves(tab.panes->root);
        EXPECT_TRUE(panes.size() >= 2 && panes.size() <= 16);
        // The owner is itself one of the panes of its layout, exactly once.
        EXPECT_EQ(std::ranges::count(panes, id), 1);
        places.insert(panes.begin(), panes.end());
        // The owner was counted in its strip and again among its panes, so one of the two goes;
        // erasing by value would remove both. With a and c in a strip and the panes a and p in a,
        // {a, c} becomes {a, a, c, p} and then {a, c, p}: three places for three tabs.
        places.erase(places.find(id));
        visit(tab.panes->root);
    }
    EXPECT_EQ(splits.size(), dividers);
    EXPECT_EQ(places.size(), state.tabs.size());
    for (const auto& id : places)
        EXPECT_TRUE(state.tabs.contains(id)) << id;
}

// What the page's tests read: its copy of the model must follow the events to the same end, and what it draws
// under a dragged pane must be what dropping makes.
struct RecordedEvent {
    std::string event;
    JsonText payload;
};
// Boost.Describe knows only the members named here, so a new field has to be added to this list as
// well.
BOOST_DESCRIBE_STRUCT(RecordedEvent, (), (event, payload))

struct RecordedChange {
    std::vector<RecordedEvent> events;
    std::map<std::string, Window> windows; // as they then are
};
BOOST_DESCRIBE_STRUCT(RecordedChange, (), (events, windows))

struct Dragged {
    // One of the two is set: the whole tab if it comes from a strip to be docked, or just the id
    // if it is already a pane of the layout.
    json::Omitted<Tab> tab;
    json::Omitted<std::string> paneTabId;
};
BOOST_DESCRIBE_STRUCT(Dragged, (), (tab, paneTabId))

struct RecordedPlacement {
    // The layout before the drop. A tab without panes is recorded as one leaf with its own id.
    PaneNode root;
    Dragged dragged;
    PanePlacement placement;
    PaneNode result;
};
BOOST_DESCRIBE_STRUCT(RecordedPlacement, (), (root, dragged, placement, result))

struct Recording {
    SessionState start;
    std::vector<RecordedChange> changes;
    SessionState state;
    std::vector<RecordedPlacement> placements;
};
BOOST_DESCRIBE_STRUCT(Recording, (), (start, changes, state, placements))

class RandomChanges : public Model {
  protected:
    template <class T>
    const T& any(const std::vector<T>& values) {
        // The list must not be empty, or this divides by zero; callers therefore start with "none"
        // or a fixed list. The result refers into that list, so it has to be copied before the
        // list goes.
        return values[random() % values.size()];
    }

    template <class T>
    std::optional<T> maybe(T value) {
        // Gives the value about two times in three.
        return random() % 3 ? std::optional(std::move(value)) : std::nullopt;
    }

    std::string window() {
        std::vector<std::string> keys{"none"};
        // Real windows are listed three times each, so with one window three draws in four hit it
        // and one asks for a window that doesn't exist.
        for (const auto& [key, window] : sessions.state().windows)
            keys.insert(keys.end(), 3, key);
        return any(keys);
    }

    std::string tab() {
        std::vector<std::string> ids{"none"};
        for (const auto& [id, tab] : sessions.state().tabs)
            ids.push_back(id);
        return any(ids);
    }

    // From 0 to 4, so it often lies past the end of a short strip.
    json::Length index() { return {random() % 5}; }

    CreateTabConfig new_tab() {
        return {.title = "t" + std::to_string(random() % 10),
                .tabType = any<TabType>({TabType::ssh, TabType::ssh, TabType::sftp, TabType::settings}),
                .metadata = {.port = random() % 100}};
    }

    PanePlacement placement() {
        // The cast relies on the four sides having the values 0 to 3.
        const auto side = static_cast<DropSide>(random() % 4);
        return any<PanePlacement>({PlaceBeside{tab(), side}, PlaceAtEdge{tab(), side}, PlaceBySwap{tab()}});
    }

    std::string split_in(const std::string& id) {
        const auto tab = sessions.get_tab(id);
        const auto* split = tab && tab->panes ? std::get_if<PaneSplit>(&tab->panes->root) : nullptr;
        // Only the split at the root is offered, never one below it.
        return split ? split->id : "none";
    }

    // One change or one refusal.
    void change(std::size_t kind) {
        const auto id = tab();
        switch (kind) {
        case 0: return sessions.state().windows.size() < 4 ? ignore(sessions.create_window({})) : void();
        // Acts on one draw in four, since a closed window takes its tabs with it.
        case 1: return random() % 4 ? void() : ignore(sessions.close_window(window()));
        case 2: return ignore(sessions.set_window_type(maybe(window()), WindowType::mixed));
        case 3: return ignore(sessions.create_tab(maybe(window()), new_tab()));
        case 4: return ignore(sessions.update_tab(id, {.title = maybe<std::string>("new")}));
        case 5: return ignore(sessions.close_tab(id));
        case 6: return ignore(sessions.set_active_tab(maybe(window()), maybe(id)));
        case 7: return ignore(sessions.reorder_tab(window_key_of(sessions.state(), id), id, index()));
        case 8: return ignore(sessions.move_tab(id, maybe(window()), maybe(index())));
        case 9: return ignore(sessions.close_pane(id));
        case 10: return place(id, placement());
        case 11: return ignore(sessions.move_pane_to_tab(id, maybe(window()), maybe(index())));
        case 12: return ignore(sessions.set_pane_name(id, maybe<std::string>("name")));
        case 13: return ignore(sessions.set_pane_ratio(id, split_in(id), 0.1 * index()));
        case 14: return ignore(sessions.set_pane_broadcast(id, random() % 2));
        // Takes the kinds 15, 16 and 17.
        default:
            return ignore(
                sessions.split_pane(id, static_cast<SplitOrientation>(random() % 2), maybe(true), new_tab()));
        }
    }

    static void ignore(const auto&) {}

    void place(const std::string& id, const PanePlacement& placement) {
        const auto& target = std::visit([](const auto& place) { return place.target; }, placement);
        const auto owner = find_owner(sessions.state(), target);
        // True if a tab of a strip is dropped into the layout of another tab; false if a pane
        // moves within its layout.
        const auto docks = owner && owner->tab_id != id && window_key_of(sessions.state(), id);
        const auto root_of = [](const Tab& tab) { return tab.panes ? tab.panes->root : PaneLeaf{tab.id}; };
        // The placement is tried on a copy, so the layout before it can still be read from the
        // model.
        auto state = sessions.state();
        if (place_pane(state, id, placement, "placed")) {
            // If c is swapped with a, the owner, the layout is afterwards found under c and no
            // longer under a. The index 2 depends on the order of the alternatives in
            // PanePlacement.
            const bool swaps_owner = docks && placement.index() == 2 && target == owner->tab_id;
            recording.placements.push_back({
                .root = root_of(*sessions.get_tab(owner->tab_id)),
                .dragged = docks ? Dragged{.tab = sessions.get_tab(id)} : Dragged{.paneTabId = id},
                .placement = placement,
                .result = root_of(state.tabs.at(swaps_owner ? id : owner->tab_id)),
            });
        }
        // The real change comes last, since the root recorded above must be the old one.
        ignore(sessions.place_pane(id, placement));
    }

    static constexpr std::size_t kinds = 18; // splits are tried more often than the rest

    std::mt19937 random{std::random_device()()};
    Recording recording{.start = sessions.state()};
};

TEST_F(RandomChanges, KeepTheModelWholeAndRaiseTheVersionByOne) {
    std::set<std::size_t> done;
    for (int i = 0; i < 1500 && !HasFailure(); ++i) {
        const auto version = sessions.state().version;
        const auto kind = random() % kinds;
        // What is heard from here on belongs to this one change, which the comparison of versions
        // relies on.
        heard.clear();
        change(kind);
        RecordedChange recorded{.windows = sessions.state().windows};
        EXPECT_EQ(sessions.state().version, heard.empty() ? version : version + 1);
        for (const auto& [event, payload] : heard) {
            // All events of one change carry the same new version, however many there are.
            EXPECT_EQ(json::parse(payload)->find("version")->whole(), version + 1) << event;
            recorded.events.push_back({event, {WipedString(payload)}});
        }
        if (!heard.empty()) {
            done.insert(kind);
            recording.changes.push_back(std::move(recorded));
        }
        check(sessions.state());
        if (HasFailure())
            ADD_FAILURE() << "after change " << kind << ": " << drawing();
    }
    // Every kind must have been heard at least once. Each is drawn about 83 times in 1500, and
    // closing a window acts in about 21 of those.
    EXPECT_EQ(done.size(), kinds);
    recording.state = sessions.state();
    if (const char* path = std::getenv("VELITH_SESSION_RECORDING"))
        ASSERT_TRUE(replace_file(path, json::to_text(recording)));
}

} // namespace
} // namespace velith::ui::session
