/*
 * Tests tabs that are divided into panes. One tab, the owner, stands in the window's strip and
 * holds the tree; the other panes are tabs of their own that no strip lists. Each test starts from
 * the fixture's layout and compares drawings, and often the records reported as changed. Some go
 * through the manager and read its events, while the two large tables call the functions beneath
 * it on copies of the state.
 */
#include "model.h"

#include <cmath>
#include <fmt/ranges.h>
#include <functional>

namespace velith::ui::session {
namespace {

using enum SplitOrientation;
using enum DropSide;

class Panes : public Model {
  protected:
    // main: x *a=((a|b)/c) y    W: *w    and a page of settings, s, behind them
    Panes() {
        add_tab("x");
        add_tab("a");
        add_tab("y");
        add_tab("s", {}, TabType::settings);
        EXPECT_TRUE(sessions.create_window_with_id("W", {}));
        add_tab("w", "W");
        // The order shapes the tree: c goes below a first, then b beside a alone, which gives
        // (a|b)/c. The other way round it would be (a/c)|b.
        split("a", "c", column);
        split("a", "b", row);
        // Activating a pane activates the tab that owns it, so the star is on a.
        EXPECT_TRUE(sessions.set_active_tab({}, "b"));
        EXPECT_EQ(drawing(), start);
        // Drops the events of the setup, so that heard holds only what the test itself causes.
        heard.clear();
    }

    void split(const std::string& id, const std::string& new_id, SplitOrientation orientation,
               bool new_first = false) {
        EXPECT_TRUE(sessions.split_pane(id, orientation, new_first, config(new_id)));
    }

    // Which records the last event brought, and the tabs that are gone.
    std::string told() {
        // Reads only the last event, which must be a PanesChanged, so it is called right after the
        // change in question.
        const auto event = json::read<PanesChanged>(heard.back().payload).value();
        EXPECT_EQ(event.version, sessions.state().version);
        PaneChange change{.removed_tabs = event.removedTabIds};
        // The main window comes without an id and is written as "main".
        for (const auto& window : event.windows)
            change.window(window.id.value_or("main"));
        for (const auto& tab : event.tabs)
            change.tab(tab.id);
        return touched(change);
    }

    // Windows, then tabs, then removed tabs after the dash. A change that leaves the strips alone
    // starts with a space, as in " a,n -".
    static std::string touched(const PaneChange& change) {
        return fmt::format("{} {} -{}", fmt::join(change.windows, ","), fmt::join(change.tabs, ","),
                           fmt::join(change.removed_tabs, ","));
    }

    const std::string start = "W: *w  main: x *a=((a|b)/c) y s";
};

TEST_F(Panes, AreSplitAndClosed) {
    // The last argument puts the new pane first, so n comes above b.
    split("b", "n", column, true);
    EXPECT_EQ(drawing(), "W: *w  main: x *a=((a|(n/b))/c) y s");
    // The owner a is reported because it holds the tree, and n because it is new. No window is, as
    // its strip stays the same.
    EXPECT_EQ(told(), " a,n -");
    ASSERT_TRUE(sessions.close_tab("b"));
    // The split that held n and b is gone, and n has taken its place.
    EXPECT_EQ(drawing(), "W: *w  main: x *a=((a|n)/c) y s");
    EXPECT_EQ(told(), " a -b");
    EXPECT_FALSE(sessions.get_tab("b"));
    // One event for each call: a pane comes and goes without separate events for its tab.
    EXPECT_EQ(heard.size(), 2);
}

TEST_F(Panes, AnOwnerHandsItsLayoutToItsNeighbour) {
    // Name and broadcast belong to the whole layout, so they can be set through any of its panes,
    // here c and b. White space around the name is cut off, the wide space U+2003 included.
    ASSERT_TRUE(sessions.set_pane_name("c", " web \u2003"));
    ASSERT_TRUE(sessions.set_pane_broadcast("b", true));
    ASSERT_TRUE(sessions.close_pane("a"));
    // With a closed, b takes over the tree, its name, the broadcast, the place in the strip and
    // the star.
    EXPECT_EQ(drawing(), "W: *w  main: x *b=(b/c)'web'! y s");
    EXPECT_EQ(told(), "main b -a");
    ASSERT_TRUE(sessions.close_pane("b"));
    // A single pane left over is no layout any more. It becomes a plain tab, and the layout's name
    // becomes its title.
    EXPECT_EQ(drawing(), "W: *w  main: x *c y s");
    EXPECT_EQ(sessions.get_tab("c")->title, "web");
    ASSERT_TRUE(sessions.close_pane("c")); // now a tab like any other
    EXPECT_EQ(drawing(), "W: *w  main: *x y s");
}

TEST_F(Panes, ClosingTheirOwnerAsATabClosesAll) {
    // Unlike close_pane(), which takes out only the owner's own pane, this closes the panes along
    // with it.
    ASSERT_TRUE(sessions.close_tab("a"));
    std::string closed;
    for (const auto& [event, payload] : heard)
        closed += payload + "\n";
    // The setup made nine changes, so this is version 10, and its four events share that number.
    // Only the owner names a window, since b and c are in no strip. The last event makes x, the
    // tab to the left, active.
    EXPECT_EQ(closed, R"({"tabId":"a","windowId":null,"version":10}
{"tabId":"b","version":10}
{"tabId":"c","version":10}
{"windowId":null,"tabId":"x","version":10}
)");
    EXPECT_FALSE(sessions.get_tab("b"));
    EXPECT_EQ(drawing(), "W: *w  main: *x y s");
}

TEST_F(Panes, BecomeTabs) {
    // Without an index the pane lands right behind its old layout, in another window at the end.
    // An index past the end, such as 99, also means the end. The moved tab becomes active in its
    // new window. If the owner itself leaves, b takes over the rest.
    const struct {
        const char* pane;
        const char* window;
        std::optional<std::size_t> index;
        const char* expected;
        const char* touched;
    } cases[] = {
        {"b", "main", {}, "W: *w  main: x a=(a/c) *b y s", "main a,b -"},
        {"a", "main", {}, "W: *w  main: x b=(b/c) *a y s", "main a,b -"},
        {"c", "W", {}, "W: w *c  main: x *a=(a|b) y s", "main,W a,c -"},
        {"a", "W", 0, "W: *a w  main: x *b=(b/c) y s", "main,W a,b -"},
        {"c", "main", 99, "W: *w  main: x a=(a|b) y s *c", "main a,c -"},
    };

    for (const auto& [pane, window, index, expected, records] : cases) {
        // Each row gets a fresh copy, so the rows don't depend on one another.
        auto state = sessions.state();
        const auto change = move_pane_to_tab(state, pane, window, index);
        ASSERT_TRUE(change);
        EXPECT_EQ(drawing(state), expected);
        EXPECT_EQ(touched(*change), records);
    }
}

TEST_F(Panes, ArePlacedByDropping) {
    ASSERT_TRUE(sessions.set_pane_name("a", "web"));
    const auto beside = [](const char* target, DropSide side) { return PlaceBeside{target, side}; };
    const auto edge = [](const char* target, DropSide side) { return PlaceAtEdge{target, side}; };
    const auto swap = [](const char* target) { return PlaceBySwap{target}; };

    // A drop beside a pane splits that pane in half, while one at an edge splits the whole layout
    // so that rows or columns come out even: a third row gets 1/3, so the rest keeps 0.667. In x's
    // case a|b counts as one row. A swap within a layout leaves its owner in place, but a tab from
    // outside swapped with the owner becomes the owner itself. An owner dragged to another window
    // brings all its panes.
    const struct {
        const char* dragged;
        PanePlacement placement;
        const char* expected;
        const char* touched;
    } cases[] = {
        // within the layout
        {"c", swap("a"), "W: *w  main: x *a=((c|b)/a)'web' y s", " a -"},
        {"b", beside("a", left), "W: *w  main: x *a=((b|a)/c)'web' y s", " a -"},
        {"c", beside("b", top), "W: *w  main: x *a=(a|(c/b))'web' y s", " a -"},
        {"a", edge("b", bottom), "W: *w  main: x *a=((b/c)0.667/a)'web' y s", " a -"},
        {"b", edge("c", left), "W: *w  main: x *a=(b|(a/c))'web' y s", " a -"},
        // a tab of the same window
        {"x", beside("c", right), "W: *w  main: *a=((a|b)/(c|x))'web' y s", "main x,a -"},
        {"x", edge("c", bottom), "W: *w  main: *a=(((a|b)/c)0.667/x)'web' y s", "main x,a -"},
        {"x", edge("c", top), "W: *w  main: *a=(x0.333/((a|b)/c))'web' y s", "main x,a -"},
        {"x", swap("b"), "W: *w  main: b *a=((a|x)/c)'web' y s", "main b,x,a -"},
        {"x", swap("a"), "W: *w  main: a *x=((x|b)/c)'web' y s", "main a,x -"},
        {"y", swap("a"), "W: *w  main: x *y=((y|b)/c)'web' a s", "main a,y -"},
        {"x", swap("y"), "W: *w  main: y a=((a|b)/c)'web' *x s", "main y,x -"},
        // between windows
        {"w", beside("b", top), "W:  main: x *a=((a|(w/b))/c)'web' y s", "W,main w,a -"},
        {"w", swap("a"), "W: *a  main: x *w=((w|b)/c)'web' y s", "W,main a,w -"},
        {"a", beside("w", left), "W: *w=(((a|b)/c)|w)  main: x *y s", "main,W a,w -"},
        {"a", swap("w"), "W: *a=((a|b)/c)  main: x *w y s", "main,W w,a -"},
    };

    for (const auto& [dragged, placement, expected, records] : cases) {
        // A fresh copy for each row, as above.
        auto state = sessions.state();
        const auto change = place_pane(state, dragged, placement, "new");
        ASSERT_TRUE(change);
        EXPECT_EQ(drawing(state), expected);
        EXPECT_EQ(touched(*change), records);
    }
}

TEST_F(Panes, TakeNoPartInABroadcastIntoWhichTheyAreMoved) {
    // Gives x a layout of its own, so that a whole layout is dropped into another one.
    split("x", "n", row);
    ASSERT_TRUE(sessions.set_pane_broadcast("a", true));
    // One tab of the receiving layout and one of the arriving layout take part in the same
    // broadcast.
    for (const char* id : {"a", "n"})
        ASSERT_TRUE(sessions.update_tab(id, {.metadata = TabMetadata{.broadcastSession = "s1"}}));
    ASSERT_TRUE(sessions.place_pane("x", PlaceBeside{"b", left}));
    // The arriving panes stay together as (x|n), and the receiving layout keeps its own broadcast
    // mark.
    EXPECT_EQ(drawing(), "W: *w  main: *a=((a|((x|n)|b))/c)! y s");
    EXPECT_EQ(sessions.get_tab("a")->metadata.broadcastSession, "s1");
    EXPECT_EQ(sessions.get_tab("n")->metadata.broadcastSession, std::nullopt);
    // n is reported because its broadcast was taken from it, x because it no longer owns a layout,
    // and a because it holds the new tree.
    EXPECT_EQ(told(), "main n,x,a -");
}

TEST_F(Panes, KeepTheirRatioWithinLimits) {
    // Gives a copy, so it is called anew after each change.
    const auto root = [&] { return std::get<PaneSplit>(sessions.get_tab("a")->panes->root); };
    // Pairs of the ratio asked for and the one stored: it is held between 0.05 and 0.95. The last
    // pair leaves 0.3, which the drawings below show for the outer split.
    for (const auto& [ratio, stored] : {std::pair(0.99, 0.95), {0.01, 0.05}, {0.3, 0.3}}) {
        ASSERT_TRUE(sessions.set_pane_ratio("c", root().id, ratio));
        EXPECT_EQ(root().ratio, stored);
    }
    // The split is found by its id within the tab, so any pane of the layout can be named along
    // with it: c above, a here.
    const auto inner = std::get<PaneSplit>(*root().first).id;
    ASSERT_TRUE(sessions.set_pane_ratio("a", inner, 0.7));
    EXPECT_EQ(drawing(), "W: *w  main: x *a=((a0.7|b)0.3/c) y s");
    ASSERT_TRUE(sessions.place_pane("c", PlaceBySwap{"b"})); // dividers stay where they are
    EXPECT_EQ(drawing(), "W: *w  main: x *a=((a0.7|c)0.3/b) y s");
}

TEST_F(Panes, ARefusalChangesNothing) {
    add_tab("f", "W"); // with as many panes as a tab can have
    // Fifteen splits and f itself make 16 panes. This is still the fixture's split(), which the
    // lambda of the same name hides further down.
    for (int i = 2; i <= 16; ++i)
        split("f", "f" + std::to_string(i), i % 2 ? row : column);
    // Filling the tab sent events too, and the end of the test expects none.
    heard.clear();

    using Call = std::function<Result<void, UiError>()>;
    // Drops the value of a result, so that calls with different return types fit into one table.
    const auto done = [](auto result) -> Result<void, UiError> {
        return result ? Result<void, UiError>() : Fail(result.error());
    };
    // Only prepares the call. It copies its arguments, since they are gone by the time the table
    // is run.
    const auto place = [&](const char* id, PanePlacement placement) -> Call {
        return [=, this] { return sessions.place_pane(id, placement); };
    };
    const auto split = [&](const char* id, CreateTabConfig new_tab) -> Call {
        return [=, this] { return done(sessions.split_pane(id, row, {}, new_tab)); };
    };
    // Some rows show which check comes first. A ratio that isn't a number is refused before the
    // missing tab is noticed. Moving b with move_tab() fails because a pane is in no strip, while
    // an unknown id is not found at all. Dropping f beside a would make 16 + 3 panes.
    const std::pair<Call, const char*> cases[] = {
        {split("none", config("n")), "Tab 'none' not found."},
        {split("s", config("n")), "Invalid tab state: Only terminal, SFTP and new tabs can be split"},
        {split("a", config("n", TabType::page)),
         "Invalid tab state: A pane holds a terminal, SFTP or new tab"},
        {split("a", config("x")), "Failed to create tab."},
        {split("f5", config("n")), "Invalid tab state: A tab holds at most 16 panes"},

        {place("a", PlaceAtEdge{"a", left}), "Invalid tab state: A pane cannot be dropped onto itself"},
        {place("none", PlaceBySwap{"a"}), "Tab 'none' not found."},
        {place("a", PlaceBySwap{"none"}), "Tab 'none' not found."},
        {place("x", PlaceBySwap{"s"}), "Invalid tab state: Only terminal, SFTP and new tabs can be split"},
        {place("s", PlaceBySwap{"a"}), "Invalid tab state: A pane holds a terminal, SFTP or new tab"},
        {place("b", PlaceBySwap{"f5"}), "Invalid tab state: A pane moves only within its own tab"},
        {place("b", PlaceBeside{"x", left}), "Invalid tab state: A pane moves only within its own tab"},
        {place("x", PlaceBySwap{"f5"}), "Invalid tab state: A tab holds at most 16 panes"},
        {place("f", PlaceBeside{"a", left}), "Invalid tab state: A tab holds at most 16 panes"},

        {[&] { return sessions.move_pane_to_tab("b", "none", {}); }, "Window 'none' not found."},
        {[&] { return sessions.move_pane_to_tab("x", "W", {}); }, "Invalid tab state: Tab x is not split"},
        {[&] { return sessions.set_pane_name("x", "n"); }, "Invalid tab state: Tab x is not split"},
        {[&] { return sessions.set_pane_name("none", "n"); }, "Tab 'none' not found."},
        {[&] { return sessions.set_pane_broadcast("x", true); }, "Invalid tab state: Tab x is not split"},
        {[&] { return sessions.set_pane_ratio("b", "none", 0.5); },
         "Invalid tab state: No split none in tab a"},
        {[&] { return sessions.set_pane_ratio("none", "none", std::nan("")); },
         "Invalid tab state: Invalid split ratio: nan"},

        {[&] { return done(sessions.create_tab("none", config("n"))); }, "Window 'none' not found."},
        {[&] { return done(sessions.update_tab("none", {})); }, "Tab 'none' not found."},
        {[&] { return sessions.close_tab("none"); }, "Tab 'none' not found."},
        {[&] { return sessions.close_pane("none"); }, "Tab 'none' not found."},
        {[&] { return sessions.set_active_tab("none", {}); }, "Window 'none' not found."},
        {[&] { return sessions.set_active_tab("W", "b"); }, "Invalid tab state: Tab not in window"},
        {[&] { return sessions.reorder_tab("W", "x", {0}); }, "Invalid tab state: Tab not in window"},
        {[&] { return sessions.move_tab("b", "W", {}); }, "Invalid tab state: Tab not in any window"},
        {[&] { return sessions.move_tab("none", "W", {}); }, "Tab 'none' not found."},
        {[&] { return sessions.move_tab("x", "none", {}); }, "Window 'none' not found."},
        {[&] { return done(sessions.create_window_with_id("main", {})); },
         "Invalid window state: Window main already exists"},
        {[&] { return sessions.close_window("main"); }, "Invalid window state: Cannot close main window"},
        {[&] { return sessions.set_window_type("none", WindowType::mixed); }, "Window 'none' not found."},
        {[&] { return done(sessions.get_window("none")); }, "Window 'none' not found."},
    };
    // The state as text covers all that is written to JSON. The calls run one after another on the
    // same manager, so a single comparison at the end covers them all.
    const auto before = json::to_text(sessions.state());
    for (const auto& [call, expected] : cases) {
        const auto refused = call();
        // A call that goes through by mistake shows up as "done" in place of its message.
        EXPECT_EQ(refused ? "done" : refused.error().user_message(), expected);
    }
    EXPECT_EQ(json::to_text(sessions.state()), before);
    EXPECT_TRUE(heard.empty());
}

} // namespace
} // namespace velith::ui::session
