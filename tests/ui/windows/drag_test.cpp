/*
 * Plays whole drags on a desktop with two windows and compares, line by line, what is done to
 * windows and which events are sent. The test moves the clock and the pointer itself, so delays
 * are exact to the millisecond. move_to() and release_at() first throw away older lines, then give
 * one reading with the button held or let go and return what it caused. strips() then tells where
 * the tabs ended up.
 */
#include "ui/windows/scene.h"

#include <regex>

namespace velith::ui::drag {
namespace {

using session::DropSide;
using session::TabType;

// Lies over neither window, so a tab held here needs a window of its own.
constexpr Point desk{3000, 1000};
constexpr Point strip_of_w{1130, 20}; // between its two tabs
constexpr Point panes_of_w{1400, 300};

// The main window has the tabs a and b at 0, 0, and the window w has c and d at 1000, 0.
class Drag : public Scene {
  protected:
    Drag() {
        add_window({}, {0, 0}, {"a", "b"});
        add_window("w", {1000, 0}, {"c", "d"});
    }

    // What has happened since it was asked last. The id of a new window reads F.
    Lines happened() {
        auto lines = desktop.take_lines();
        for (auto& line : lines)
            line = shortened(line);
        return lines;
    }

    Lines move_to(Point pointer, std::chrono::milliseconds later = 0ms) {
        // Drops the lines of earlier steps, so the result is that of this reading alone. The clock
        // moves before the reading is given, so the reading already sees the later time.
        happened();
        clock.move_by(later);
        hand.give(pointer, true);
        return happened();
    }

    Lines release_at(Point pointer) {
        happened();
        hand.give(pointer, false);
        return happened();
    }

    void place(session::PanePlacement placement, const std::string& label = "detached-w") {
        // Stands in for the page of that window, which says where a tab dropped on its panes would
        // go.
        drags.coordinator.lock()->set_pane_placement(label, std::move(placement));
    }

    // The strips of the model, in the order of the alphabet; a window that nobody sees is marked.
    std::string strips() {
        // Sorted after shortening, because the id of a new window differs in each run. F comes
        // before the names in small letters.
        std::set<std::string> all;
        // Naming the lock here keeps it held for the whole loop, while the windows are read.
        for (const auto sessions = model.lock(); const auto& [key, window] : sessions->state().windows) {
            const auto report = desktop.report(window.label);
            std::string text = shortened(key) + (report && report->isVisible ? ":" : "(unseen):");
            for (const auto& tab : window.tabIds)
                text += tab;
            all.insert(text);
        }
        std::string text;
        for (const auto& strip : all)
            text += (text.empty() ? "" : " ") + strip;
        return text;
    }

    static std::string shortened(const std::string& text) {
        // An id is matched as 8 characters, a hyphen and 27 more. The second pattern turns 2980.0
        // into 2980, while 2.05 stays, since there the 0 isn't the end of the number.
        static const std::regex id("[0-9a-f-]{8}-[0-9a-f-]{27}"), whole(R"((\d)\.0\b)");
        return std::regex_replace(std::regex_replace(text, id, "F"), whole, "$1");
    }

    const std::string not_applied = "drag-end to all {applied:false,dropTarget:null,cancelled:false}";
    const std::string cancelled = "drag-end to all {applied:false,dropTarget:null,cancelled:true}";
};

TEST_F(Drag, BuildsAWindowOnlyForATabThatStaysOnTheDesktop) {
    ASSERT_TRUE(detach("a", desk));
    EXPECT_EQ(move_to(desk), Lines());
    EXPECT_EQ(move_to(desk, 99ms), Lines());
    // The window is built once the tab has been on the desktop for 100 ms, hidden at first, and
    // the next reading shows it. It hangs from the pointer by 20, 10: 3000 - 20 and 1000 - 10.
    EXPECT_EQ(move_to(desk, 1ms), Lines{"open /detached?window=F&startHidden=1 2980,990"});
    EXPECT_EQ(move_to(desk), Lines({"show detached-F 2980,990", "focus detached-F"}));
    // A pointer that rests causes nothing, however long; a single pixel moves the window.
    EXPECT_EQ(move_to(desk, 5s), Lines());
    EXPECT_EQ(move_to({3001, 1000}), Lines{"move detached-F 2981,990"});
    // Letting go on the desktop applies no drop: the tab keeps the floating window, which becomes
    // an ordinary one.
    EXPECT_EQ(release_at({3002, 1000}), Lines({"show detached-F 2982,990", "make_ordinary detached-F",
                                               "focus detached-F", not_applied}));
    EXPECT_EQ(strips(), "F:a main:b w:cd");
}

TEST_F(Drag, AdoptsASpareAndTakesItThroughAStripAndPanes) {
    make_spare();
    happened();
    ASSERT_TRUE(detach("a", desk, {.windowType = "connection"}));
    // The spare is taken when the tab is detached, not when the delay has passed. It is shown
    // after 50 ms instead of the 100 that a new window takes.
    EXPECT_EQ(happened(),
              Lines({"session-tab-moved", "adopt detached-F 900x600 /detached?window=F&type=connection",
                     "spare-adopted to detached-F null"}));
    EXPECT_EQ(move_to(desk), Lines());
    EXPECT_EQ(move_to(desk, 49ms), Lines());
    EXPECT_EQ(move_to(desk, 1ms), Lines({"show detached-F 2980,990", "focus detached-F"}));

    // The floating window hides before the target gets the ghost. The position is relative to w:
    // 1130 - 1000 and 20 - 0.
    EXPECT_EQ(move_to(strip_of_w), Lines({"hide detached-F", "focus detached-w",
                                          "drag-ghost-enter to detached-w {targetWindow:detached-w,TAB,"
                                          "windowX:130,windowY:20,insertIndex:1,grabOffsetX:0}"}));
    // The same position is sent once more as an update and then no more.
    EXPECT_EQ(move_to(strip_of_w),
              Lines{"drag-ghost-update to detached-w {targetWindow:detached-w,windowX:130,windowY:20,"
                    "insertIndex:1}"});
    EXPECT_EQ(move_to(strip_of_w, 5s), Lines());

    // The window that is left hears of it before the next one is entered, so no two windows show
    // the tab at once.
    EXPECT_EQ(move_to({400, 49}),
              Lines({"drag-ghost-exit to detached-w {targetWindow:detached-w}", "focus main",
                     "drag-pane-enter to main {targetWindow:main,TAB,windowX:400,windowY:49}"}));
    EXPECT_EQ(move_to({400, 49}),
              Lines{"drag-pane-update to main {targetWindow:main,windowX:400,windowY:49}"});
    EXPECT_EQ(move_to({400, 49}, 5s), Lines());
    EXPECT_EQ(move_to(desk), Lines({"drag-pane-exit to main {dropped:false,tabId:null,targetWindow:main}",
                                    "show detached-F 2980,990", "focus detached-F"}));
    EXPECT_EQ(move_to(desk), Lines());
}

TEST_F(Drag, DropsBetweenTwoTabs) {
    ASSERT_TRUE(detach("a", strip_of_w));
    EXPECT_TRUE(happened().back().starts_with("drag-ghost-enter to detached-w"));
    // The ghost goes first, then the tab moves to index 1, between c and d. The floating window
    // has lost its only tab and is closed.
    EXPECT_EQ(release_at(strip_of_w),
              Lines({"drag-ghost-exit to detached-w {targetWindow:detached-w}", "session-tab-moved",
                     "session-window-closed", "focus detached-w",
                     "drag-end to all {applied:true,dropTarget:{windowId:w,isOverTabBar:true,insertIndex:1},"
                     "cancelled:false}"}));
    EXPECT_EQ(strips(), "main:b w:cad");
}

TEST_F(Drag, DocksWhereThePageOfTheTargetSays) {
    ASSERT_TRUE(detach("a", desk));
    move_to(panes_of_w);
    place(session::PlaceBeside{"c", DropSide::right});
    place(session::PlaceBySwap{"b"}, "main"); // the tab isn't over that window
    EXPECT_EQ(
        release_at(panes_of_w),
        Lines({"drag-pane-exit to detached-w {dropped:true,tabId:a,targetWindow:detached-w}",
               "session-panes-changed", "session-window-closed", "focus detached-w",
               "drag-end to all {applied:true,dropTarget:{windowId:w,isOverTabBar:false,insertIndex:null},"
               "cancelled:false}"}));
    // The tab a is now a pane in the layout of c, so no strip lists it.
    EXPECT_EQ(strips(), "main:b w:cd");
    EXPECT_TRUE(model.lock()->get_tab("c")->panes);
}

TEST_F(Drag, GivesThePaneThatMadeRoomTheFloatingWindow) {
    ASSERT_TRUE(detach("a", desk));
    move_to(panes_of_w);
    place(session::PlaceBySwap{"c"});
    EXPECT_TRUE(release_at(panes_of_w).back().contains("applied:true"));
    // The tab a takes the place of c in the strip of w, and c moves into the floating window,
    // which therefore stays open.
    EXPECT_EQ(strips(), "F:c main:b w:ad");
}

// Each happens while the tab a is held over the window w.
TEST_F(Drag, LeavesTheTabInSightWhateverGoesWrong) {
    // The cases share one scene and run in this order. What a mishap changes is undone at the end
    // of the loop, except for the closing of w, so that case has to come last.
    const struct {
        const char* what;
        Point pointer;
        std::function<void()> mishap;
        const char* strips;
    } cases[] = {
        {"no placement", panes_of_w, [] {}, "F:a main:b w:cd"},
        {"dock refused", panes_of_w, [&] { place(session::PlaceBySwap{"none"}); }, "F:a main:b w:cd"},
        {"no window can be built", panes_of_w, [&] { desktop.refuses_windows = true; }, "main:ba w:cd"},
        {"target hidden", panes_of_w,
         [&] {
             // This placement would succeed if the window were still seen, so the refusal comes
             // from the hiding.
             place(session::PlaceBySwap{"c"});
             desktop.hide("detached-w");
         },
         "F:a main:b w(unseen):cd"},
        {"target closed", strip_of_w, [&] { (void)model.lock()->close_window("w"); }, "F:a main:b"},
    };

    for (const auto& [what, pointer, mishap, expected] : cases) {
        SCOPED_TRACE(what);
        const auto id = detach("a", desk);
        // No time passes before the release, so the floating window isn't built yet. That is why a
        // refusal to build windows takes effect at the release and sends the tab back to main.
        move_to(pointer);
        mishap();
        EXPECT_TRUE(release_at(pointer).back().contains("applied:false"));
        EXPECT_EQ(strips(), expected);
        desktop.refuses_windows = false;
        desktop.show("detached-w", {});
        desktop.destroy(window_label(*id));
    }
}

TEST_F(Drag, GivesAWindowToATabThatCannotBeMoved) {
    ASSERT_TRUE(detach("a", strip_of_w));
    // It has become a pane of another tab, and only tabs of a strip can move.
    const auto window = *drags.coordinator.lock()->floating.id;
    ASSERT_TRUE(model.lock()->create_tab(window, {.id = "e"}));
    ASSERT_TRUE(model.lock()->place_pane("a", session::PlaceBeside{"e"}));
    EXPECT_TRUE(release_at(strip_of_w).back().contains("applied:false"));
    // The floating window stays with e, whose layout holds a.
    EXPECT_EQ(strips(), "F:e main:b w:cd");
}

TEST_F(Drag, EndsWhenItsTabIsClosed) {
    ASSERT_TRUE(detach("a", desk));
    ASSERT_TRUE(model.lock()->close_tab("a"));
    // The next reading ends the drag although the button is still held: the window without tabs is
    // closed, and the end counts as cancelled.
    EXPECT_EQ(move_to(desk), Lines({"session-window-closed", cancelled}));

    ASSERT_TRUE(detach("b", strip_of_w));
    ASSERT_TRUE(model.lock()->close_tab("b"));
    EXPECT_TRUE(release_at(strip_of_w).back().contains("applied:true"));
    EXPECT_EQ(strips(), "main: w:cd");
}

TEST_F(Drag, BringsBackTheMainWindowThatItHasHidden) {
    // With a single tab left, the main window itself is carried instead of a new one.
    ASSERT_TRUE(model.lock()->close_tab("b"));
    desktop.put("main", {.position = {60, 80}, .scaleFactor = 2, .isVisible = true, .isFocused = true});
    // At a scale of 2 the pointer is reported in pixels twice as dense: 6000, 2000 stands for
    // 3000, 1000, and less the offset of 20, 10 the window goes to 2980, 990.
    const auto scaled = [](Point point) { return Point{2 * point.x, 2 * point.y}; };

    carry("a", {});
    EXPECT_EQ(move_to(scaled(desk)), Lines{"move main 2980,990"});
    EXPECT_EQ(release_at(scaled(desk)), Lines{not_applied});

    carry("a", {});
    EXPECT_EQ(move_to(scaled(panes_of_w)).front(), "hide main");
    // No placement was given, so nothing is docked and the hidden window comes back under the
    // pointer, at 1400 - 20 and 300 - 10. The line before it is the exit from the panes.
    EXPECT_EQ(release_at(scaled(panes_of_w)).at(1), "show main 1380,290");

    carry("a", {});
    move_to(scaled(strip_of_w));
    ASSERT_TRUE(drag_cancel(drags));
    // A cancelled drag shows the window again without naming a place.
    EXPECT_EQ(happened(),
              Lines({"drag-ghost-exit to detached-w {targetWindow:detached-w}", "show main", cancelled}));
    end_poll_tasks();

    carry("a", {});
    move_to(scaled(strip_of_w));
    const auto lines = release_at(scaled(strip_of_w));
    // Leaves out the exit of the ghost and the end of the drag. After a drop the main window, now
    // empty, returns to where it was put: 60, 80 at a scale of 2 is 30, 40.
    EXPECT_EQ(Lines(lines.begin() + 1, lines.end() - 1),
              Lines({"session-tab-moved", "show main 30,40", "focus detached-w"}));
    EXPECT_EQ(strips(), "main: w:cad");
}

TEST_F(Drag, EntersOnlyWindowsThatPeopleSee) {
    // The last three are visible and fail by one other field each, so every condition is tested
    // alone.
    const shell::WindowReport unseen[] = {{},
                                          {.isVisible = true, .isMinimised = true},
                                          {.isVisible = true, .isOnShownDesktop = false},
                                          {.isVisible = true, .isPlaceKnown = false}};
    ASSERT_TRUE(detach("a", desk));
    for (const auto& report : unseen) {
        desktop.put("detached-w", report);
        // No time passes, so no floating window opens either, and any line would mean that w was
        // entered.
        EXPECT_EQ(move_to(strip_of_w), Lines());
        EXPECT_EQ(move_to(panes_of_w), Lines());
    }
}

TEST_F(Drag, IsNotMisledByTheBoundsOfItsOwnWindow) {
    const auto id = detach("a", strip_of_w);
    desktop.put(window_label(*id), {.isVisible = true});
    // Puts the corner of the floating window 20 to the left of the pointer and 24 above it, so the
    // pointer is over that window too. It must be passed over, and the ghost must stay in w.
    register_bounds(*id, {strip_of_w.x - 20, strip_of_w.y - 24});
    EXPECT_TRUE(move_to(strip_of_w).at(0).starts_with("drag-ghost-update"));
}

TEST_F(Drag, KeepsEditorsApartUnlessTabsMayMix) {
    add_window("x", {0, 600}, {"e", "f"}, TabType::file_editor);
    add_window("y", {1000, 600}, {"g"});
    ASSERT_TRUE(model.lock()->set_window_type("y", session::WindowType::mixed));
    const auto targets = [&](const std::string& tab, bool may_mix) {
        const auto id = detach(tab, desk, {.allowMixedTabs = may_mix});
        std::string entered;
        // Visits the strips of w, x and y and then the panes of w. A window takes the focus when
        // it is entered, so the last letters of those lines spell the windows that took the tab.
        for (const Point pointer : {strip_of_w, Point{10, 610}, Point{1010, 610}, panes_of_w})
            for (const auto& line : move_to(pointer))
                if (line.starts_with("focus"))
                    entered += line.back();
        release_at(desk);
        return entered;
    };
    // A connection tab skips x, which holds only editors, but enters y, which is mixed.
    EXPECT_EQ(targets("a", false), "wyw");
    EXPECT_EQ(targets("a", true), "wxyw");
    EXPECT_EQ(targets("e", false), "xy");
    // Mixing opens the strip of w to an editor, but still not its panes, so the last visit adds
    // nothing.
    EXPECT_EQ(targets("e", true), "wxy");
}

TEST_F(Drag, OffersTheTabToTheSmallerOfTwoWindows) {
    add_window("x", {}, {"e"});
    // Both windows have their corner at 1000, 0, and the pointer, 400, 300 from it, is inside
    // both.
    model.lock()->register_window_bounds("x", {1000, 0, 799, 500, 48});
    ASSERT_TRUE(detach("a", desk));
    EXPECT_EQ(move_to(panes_of_w).at(0), "focus detached-x");
}

TEST_F(Drag, IsCancelledByTheNextOne) {
    ASSERT_TRUE(detach("a", strip_of_w));
    happened();
    // The tab a is left in a window of its own, opened at once and not hidden, at 1130 - 20 and 20
    // - 10. Only then is the old drag reported as cancelled.
    ASSERT_TRUE(drag_start(drags, "c", "w", 0, 0, 0, false, false, {}, {}));
    EXPECT_EQ(happened(), Lines({"drag-ghost-exit to detached-w {targetWindow:detached-w}",
                                 "open /detached?window=F 1110,10", "make_ordinary detached-F", cancelled}));
    end_poll_tasks();
    // The polling of the old drag must not report its end a second time.
    EXPECT_EQ(happened(), Lines());

    // Nothing ends a reorder, so it must not keep the next spare from being built.
    EXPECT_NE(make_spare(), "");
    EXPECT_EQ(drag_start(drags, "z", {}, 0, 0, 0, false, true, {}, {}).error(), "Tab z not found");
}

TEST_F(Drag, LeavesNothingBehindWhenTheDetachIsRefused) {
    const auto label = make_spare();
    EXPECT_EQ(detach("a", desk, {.windowType = "Connection"}).error(),
              R"(Unknown window type: "Connection")");
    // The window type is checked before the spare is taken, so the spare is still there.
    EXPECT_TRUE(spare.is_spare(label));
    EXPECT_EQ(detach("z", desk).error(), R"(Failed to move tab: TabNotFound("z"))");
    // An unknown tab is noticed only once the spare has been taken. That window is then gone from
    // the desktop, and the model keeps no trace of it.
    EXPECT_FALSE(desktop.report(label));
    EXPECT_EQ(strips(), "main:ab w:cd");
}

TEST_F(Drag, TellsOfAnEmptySourceAndLeavesTheSpareToConnections) {
    ASSERT_TRUE(model.lock()->close_tab("d"));
    const auto label = make_spare();
    happened();
    ASSERT_TRUE(detach("c", desk, {.fromWindowId = "w", .windowType = "mixed"}));
    // c was the last tab of w, so everyone is told that the source is empty. The spare isn't used
    // for a mixed window.
    EXPECT_EQ(happened(), Lines({"session-tab-moved", "drag-source-empty to all {windowId:w}"}));
    EXPECT_TRUE(spare.is_spare(label));
}

TEST_F(Drag, GivesTheTabAWindowOnTheScreenWithoutAnXServer) {
    setenv("DISPLAY", "", 1);
    const auto pointer = platform_pointer();
    ASSERT_TRUE(detach("a", desk));
    happened();
    hand.give(pointer->get_global_cursor_position(), pointer->is_left_mouse_button_down());
    // The first reading already ends the drag: the window opens without the delay of 100 ms and
    // without startHidden.
    EXPECT_EQ(happened().at(0), "open /detached?window=F 0,0");
}

} // namespace
} // namespace velith::ui::drag
