/*
 * Runs two thousand tab drags with pseudo-random input and checks after each that no tab was lost,
 * doubled or left in a hidden or floating window. A round tidies the model, starts a drag, moves
 * the pointer while other requests interfere, releases the button, waits until no poll task is
 * left and compares the model with the test's own set of tab ids. That set changes only where the
 * test creates or closes tabs, so a drag must leave it as it was.
 */
#include "ui/windows/scene.h"

#include <random>

namespace velith::ui::drag {
namespace {

// The poll task reads at its own pace here, so everything that the test does meets it at any moment.
class RandomDrags : public Scene {
  protected:
    // The seed is fixed, so the generator's sequence repeats from run to run, though its timing
    // against the poll task does not. The count is a divisor and must not be zero, so any_of needs
    // a map with an entry.
    std::size_t below(std::size_t count) { return random_() % count; }

    template <class Map>
    const auto& any_of(const Map& map) {
        return std::next(map.begin(), static_cast<std::ptrdiff_t>(below(map.size())))->second;
    }

    // Answers with a copy and gives the lock back at once, so the poll task may have changed the
    // model before the caller looks.
    session::SessionState state() { return model.lock()->state(); }

    Point any_corner() { return {double(below(1600)), double(below(900))}; }

    Point any_point() {
        const auto bounds = any_of(state().bounds);
        const double downs[] = {20, 300, 2000};
        // With a window 500 high and a strip of 48, the offset 20 hits the strip, 300 the body
        // under it, and 2000 lies far below the window.
        return {bounds.x + double(below(800)), bounds.y + downs[below(3)]};
    }

    // What pages and people do between two drags.
    void tidy_up() {
        if (!desktop.report("main"))
            (void)desktop.show_main_window();
        // The loop walks a copy, because the destroyed hook may change the live windows. The count
        // is asked anew each time, so closing for number stops at six.
        for (const auto& [key, window] : state().windows) {
            if (window.id && (window.tabIds.empty() || state().windows.size() > 6))
                desktop.destroy(window.label);
            else
                register_bounds(window.id, any_corner());
        }
        // Main needs a tab even when enough are alive: with 24 alive and none in main, one more is
        // made.
        while (alive_.size() < 24 || state().windows.at("main").tabIds.empty()) {
            const auto id = std::to_string(++last_tab_);
            ASSERT_TRUE(model.lock()->create_tab({}, {.id = id}));
            alive_.insert(id);
        }
        if (below(2))
            make_spare();
        desktop.take_lines();
    }

    void begin_drag() {
        const auto window = any_of(state().windows);
        if (window.tabIds.empty() || !desktop.report(window.label))
            return;
        const auto& tab = window.tabIds[below(window.tabIds.size())];
        if (window.tabIds.size() == 1)
            carry(tab, window.id);
        else
            (void)detach(tab, any_point(), {.fromWindowId = window.id});
    }

    void close_a_tab() {
        // Held from the choice to the closing, so that the poll task cannot change the tab in
        // between.
        const auto sessions = model.lock();
        if (sessions->state().tabs.empty())
            return;
        const auto id = any_of(sessions->state().tabs).id;
        for (const auto& pane : session::pane_tab_ids(sessions->state(), id))
            alive_.erase(pane);
        alive_.erase(id);
        ASSERT_TRUE(sessions->close_tab(id));
    }

    // Whichever window the tab is over, and any pane: some of these docks are refused.
    void place_anywhere() {
        const auto now = state();
        for (const auto& [key, window] : now.windows) {
            if (!window.activeTabId)
                continue;
            // About once in eight draws the target is an id that no tab has, since the tabs here
            // are numbered.
            const auto target = below(8) ? *window.activeTabId : "none";
            const session::PanePlacement placements[] = {
                session::PlaceBySwap{target}, session::PlaceBeside{target}, session::PlaceAtEdge{target}};
            drags.coordinator.lock()->set_pane_placement(window.label, placements[below(3)]);
        }
    }

    void disturb() {
        switch (below(40)) {
        case 0: return close_a_tab();
        case 1: return (void)drag_cancel(drags);
        case 2: return begin_drag();
        case 3: return (void)(desktop.refuses_windows = true);
        case 4:
            if (const auto window = any_of(state().windows); window.id)
                desktop.destroy(window.label);
            return;
        default: return place_anywhere();
        }
    }

    void expect_all_in_sight() {
        const auto now = state();
        // Keeps doubles, so a tab that stands in two windows fails the comparison just as a lost
        // one does.
        std::multiset<std::string> standing;
        for (const auto& [key, window] : now.windows) {
            const auto report = desktop.report(window.label);
            // An empty one needs a page, which closes it.
            ASSERT_TRUE(report) << key;
            if (window.id && window.tabIds.empty())
                continue;
            ASSERT_TRUE(report->isVisible) << key;
            ASSERT_FALSE(desktop.is_floating(window.label)) << key;
            for (const auto& id : window.tabIds) {
                standing.insert(id);
                for (const auto& pane : session::pane_tab_ids(now, id))
                    standing.insert(pane);
            }
        }
        ASSERT_EQ(standing, std::multiset(alive_.begin(), alive_.end()));
        // Finds tabs that the model still holds though no window or pane lists them.
        ASSERT_EQ(now.tabs.size(), alive_.size());
    }

  private:
    std::mt19937 random_{16};
    std::set<std::string> alive_;
    int last_tab_ = 0;
};

TEST_F(RandomDrags, LeaveEveryTabInOneWindowThatIsShown) {
    add_window({}, {}, {});
    int applied = 0;
    // A failed ASSERT in a helper leaves only that helper, so this condition is what stops further
    // rounds.
    for (int drag = 0; drag < 2000 && !HasFatalFailure(); ++drag) {
        tidy_up();
        const int ends = desktop.ends, tasks = poll_tasks;
        Point pointer = any_point();
        hand.rest_at({{pointer, below(20) > 0}});
        begin_drag();
        for (auto steps = below(8); steps > 0; --steps) {
            pointer = any_point();
            hand.rest_at({{pointer, true}});
            clock.move_by(std::chrono::milliseconds(below(120)));
            // Lets the poll task take up to three more readings. Once no drag is left nobody may
            // read on, so the loop must watch for that too.
            const int enough = hand.readings + static_cast<int>(below(4));
            while (hand.readings < enough && drags.coordinator.lock()->is_dragging())
                std::this_thread::yield();
            disturb();
        }
        hand.rest_at({{pointer, false}});
        // This may start another drag, which also finds the button up and can end. The wait below
        // therefore reads poll_tasks only afterwards.
        if (below(8) == 0)
            disturb();
        hand.wait_for_end_of(poll_tasks);
        desktop.refuses_windows = false;

        const auto lines = desktop.take_lines();
        SCOPED_TRACE(testing::PrintToString(lines));
        ASSERT_GE(desktop.ends - ends, poll_tasks - tasks);
        expect_all_in_sight();
        applied += std::ranges::any_of(lines, [](const auto& line) { return line.contains("applied:true"); });
    }
    // Without this, a run in which nearly all drags were refused would pass as well.
    EXPECT_GT(applied, 100);
}

} // namespace
} // namespace velith::ui::drag
