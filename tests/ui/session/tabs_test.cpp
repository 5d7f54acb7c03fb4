/*
 * Fixes what the session model does to tabs and windows, step by step, and the exact JSON that it
 * sends and reads. Most tests build strips, make a change and compare the drawing, where a star
 * marks the active tab, and the events heard. Each change that is heard adds one to the version,
 * so the versions in the expected texts count all earlier steps, the setup included. The last test
 * needs no model and reads records straight from text.
 */
#include "model.h"
#include "utils/clock.h"

#include <limits>

namespace velith::ui::session {
namespace {

std::string events(const std::vector<Heard>& heard) {
    std::string text;
    for (const auto& [event, payload] : heard)
        text += event.substr(std::string("session-").size()) + " " + payload + "\n";
    return text;
}

TEST_F(Model, StartsWithTheMainWindowAlone) {
    const auto& state = sessions.state();
    const auto now = system_time().utc_ms() / 1000;
    const auto created = state.windows.at("main").createdAt;
    // The clock is read after the model was made, so created can't be later than now; a minute is
    // allowed for a slow start.
    EXPECT_TRUE(created <= now && created > now - 60);
    EXPECT_EQ(json::to_text(state),
              R"({"windows":{"main":{"id":null,"label":"main","tabIds":[],"activeTabId":null,"createdAt":)" +
                  std::to_string(created) + R"(,"windowType":"connection"}},"tabs":{},"version":0})");
}

TEST_F(Model, ClosingTheActiveTabShowsTheFirstOne) {
    // The first tab added becomes active, and those added after it don't take that from it.
    for (const char* id : {"a", "b", "c"})
        add_tab(id);
    EXPECT_EQ(drawing(), "main: *a b c");
    ASSERT_TRUE(sessions.set_active_tab({}, "b"));
    heard.clear();
    // The first tab of the strip follows, not a neighbour. Both events belong to one change and
    // share the version 5: three tabs added, one made active, one closed.
    ASSERT_TRUE(sessions.close_tab("b"));
    EXPECT_EQ(drawing(), "main: *a c");
    EXPECT_EQ(events(heard), R"(tab-closed {"tabId":"b","windowId":null,"version":5}
active-tab-changed {"windowId":null,"tabId":"a","version":5}
)");
    heard.clear();
    // The closed tab wasn't active, so no second event follows.
    ASSERT_TRUE(sessions.close_tab("c"));
    EXPECT_EQ(events(heard), R"(tab-closed {"tabId":"c","windowId":null,"version":6}
)");
}

TEST_F(Model, AnUpdateReplacesWhatItNames) {
    auto created = config("a");
    created.sshSessionId = "s";
    created.metadata = {.hostname = "h", .username = "u", .port = 22};
    ASSERT_TRUE(sessions.create_tab({}, created));
    // A field that isn't named keeps its value, as sshSessionId does. The metadata is replaced as
    // a whole: the new one names only the hostname, so the old username is gone.
    const auto tab = sessions.update_tab(
        "a", {.title = "t", .tabType = TabType::sftp, .metadata = TabMetadata{.hostname = "other"}});
    ASSERT_TRUE(tab);
    EXPECT_EQ(tab->title, "t");
    EXPECT_EQ(tab->type, TabType::sftp);
    EXPECT_EQ(tab->sshSessionId, "s");
    EXPECT_EQ(tab->metadata.hostname, "other");
    EXPECT_FALSE(tab->metadata.username);
    EXPECT_EQ(heard.back().payload, R"({"tab":)" + json::to_text(*tab) + R"(,"version":2})");
    EXPECT_EQ(json::to_text(sessions.get_tab("a")), json::to_text(*tab));
}

TEST_F(Model, TabsMoveBetweenWindowsAndBecomeActiveThere) {
    ASSERT_TRUE(sessions.create_window_with_id("W", WindowType::mixed));
    for (const char* id : {"a", "b", "c"})
        add_tab(id);
    add_tab("x", "W");
    ASSERT_TRUE(sessions.set_active_tab({}, "b"));
    heard.clear();
    // The active tab leaves, so both windows get a new active one: main falls back to its first
    // tab and W shows the tab that came. That makes three events with one version.
    ASSERT_TRUE(sessions.move_tab("b", "W", json::Length{0}));
    EXPECT_EQ(drawing(), "W: *b x  main: *a c");
    EXPECT_EQ(events(heard),
              R"(tab-moved {"tabId":"b","fromWindowId":null,"toWindowId":"W","index":0,"version":7}
active-tab-changed {"windowId":null,"tabId":"a","version":7}
active-tab-changed {"windowId":"W","tabId":"b","version":7}
)");
    heard.clear();
    // An index past the end puts the tab last. W keeps its active tab b, so there are only two
    // events.
    ASSERT_TRUE(sessions.move_tab("x", {}, json::Length{9}));
    EXPECT_EQ(drawing(), "W: *b  main: a c *x");
    EXPECT_EQ(heard.size(), 2);
    ASSERT_TRUE(sessions.move_tab("x", "main", json::Length{1})); // within its window it is a new place
    EXPECT_EQ(drawing(), "W: *b  main: a *x c");
    // Without an index the tab goes to the end. W stays open with an empty strip.
    ASSERT_TRUE(sessions.move_tab("b", {}, {}));
    EXPECT_EQ(drawing(), "W:  main: a x c *b");
}

TEST_F(Model, TabsAreReordered) {
    for (const char* id : {"a", "b", "c"})
        add_tab(id);
    ASSERT_TRUE(sessions.reorder_tab({}, "b", {0}));
    EXPECT_EQ(drawing(), "main: b *a c");
    // The tab goes to the end, but the event repeats the index that was asked for, 7, not the
    // place 2 that it got.
    ASSERT_TRUE(sessions.reorder_tab({}, "b", {7}));
    EXPECT_EQ(drawing(), "main: *a c b");
    EXPECT_EQ(heard.back().payload, R"({"windowId":null,"tabId":"b","newIndex":7,"version":5})");
    // No tab at all is a valid choice and leaves the strip without an active one.
    ASSERT_TRUE(sessions.set_active_tab({}, {}));
    EXPECT_EQ(drawing(), "main: a c b");
    EXPECT_EQ(heard.back().payload, R"({"windowId":null,"tabId":null,"version":6})");
}

TEST_F(Model, AWindowTakesItsTabsAndPanesWithIt) {
    const auto id = sessions.create_window({}).value();
    EXPECT_EQ(id.size(), 36);
    EXPECT_EQ(sessions.get_window(id)->label, "detached-" + id);
    add_tab("a", id);
    add_tab("b", id);
    add_tab("c");
    // p and q become panes in the layout of a, so the strip of the window still lists only a and
    // b.
    ASSERT_TRUE(sessions.split_pane("a", SplitOrientation::row, {}, config("p")));
    ASSERT_TRUE(sessions.split_pane("p", SplitOrientation::row, {}, config("q")));
    sessions.register_window_bounds(id, {});
    ASSERT_TRUE(sessions.close_window(id));
    // Closing names the panes as well as the tabs of the strip. The version is 7 after one window,
    // three tabs, two splits and the closing; registering bounds doesn't count.
    EXPECT_EQ(heard.back().payload, R"({"windowId":")" + id + R"(","tabIds":["a","b","p","q"],"version":7})");
    EXPECT_EQ(drawing(), "main: *c");
    EXPECT_EQ(sessions.state().tabs.size(), 1);
    EXPECT_TRUE(sessions.state().bounds.empty());
    EXPECT_TRUE(sessions.get_window_tabs(id).empty());

    heard.clear();
    EXPECT_TRUE(sessions.close_window(id)); // its page says so too
    // Closing a window that is gone succeeds, but it isn't a change: no event, and the version
    // stays.
    EXPECT_TRUE(heard.empty());
    EXPECT_EQ(sessions.state().version, 7);
}

TEST_F(Model, BoundsOfWindowsThatAreGoneGoWithTheNextReport) {
    ASSERT_TRUE(sessions.create_window_with_id("W", {}));
    // Bounds are accepted for a window that the model doesn't know. They stay until the next
    // report, here that of W, clears them out.
    sessions.register_window_bounds("none", {});
    EXPECT_TRUE(sessions.state().bounds.contains("none"));
    sessions.register_window_bounds("W", {.x = 1});
    sessions.register_window_bounds({}, {.x = 2});
    EXPECT_EQ(sessions.state().bounds.size(), 2);
    EXPECT_EQ(sessions.state().bounds.at("main").x, 2);
    // The one event is that of the new window; reports of bounds are silent and leave the version
    // alone.
    EXPECT_EQ(heard.size(), 1);
    EXPECT_EQ(sessions.state().version, 1);
}

TEST_F(Model, TheVersionStaysAtItsLargestValue) {
    // Set by force, as no test could count that far. One more step would wrap an unsigned number
    // round to 0, and the version would seem to run backwards.
    const_cast<SessionState&>(sessions.state()).version = std::numeric_limits<std::uint64_t>::max();
    add_tab("a");
    ASSERT_TRUE(sessions.split_pane("a", SplitOrientation::row, {}, config("b")));
    EXPECT_EQ(sessions.state().version, std::numeric_limits<std::uint64_t>::max());
}

TEST(SessionRecords, AreReadStrictly) {
    // Gives either the record written out again or the error, so one comparison covers both
    // outcomes.
    const auto placement = [](std::string_view text) {
        const auto read = json::read<PanePlacement>(text);
        return read ? json::to_text(*read) : read.error();
    };
    // The order of the fields is free, and a side that a swap has no use for is dropped.
    EXPECT_EQ(placement(R"({"side":"top","target":"a","kind":"swap"})"), R"({"kind":"swap","target":"a"})");
    EXPECT_EQ(placement(R"({"kind":"beside","target":"a"})"), "missing field `side`");
    EXPECT_EQ(placement(R"({"kind":"corner","target":"a"})"),
              "unknown variant `corner`, expected one of `beside`, `edge`, `swap`");
    const auto config = [](std::string_view rest) {
        // The object is left open, so each rest must bring the closing brace; "}" alone leaves the
        // metadata out.
        const auto read = json::read<CreateTabConfig>(R"({"title":"","tabType":"ssh","status":"error")" +
                                                      std::string(rest));
        return read ? "" : read.error();
    };
    EXPECT_EQ(config(R"(,"metadata":{"port":22,"other":1}})"), "");
    EXPECT_EQ(config("}"), "missing field `metadata`");
    EXPECT_EQ(config(R"(,"metadata":null})"), "invalid type: null, expected struct TabMetadata");
    // The largest u16 is 65535.
    EXPECT_EQ(config(R"(,"metadata":{"port":70000}})"), "invalid value: integer `70000`, expected u16");

    EXPECT_EQ(window_type_from_query("file-editor"), WindowType::file_editor);
    // Upper and lower case differ, and the message escapes quotes and backslashes in the name it
    // repeats.
    EXPECT_EQ(window_type_from_query("Mixed").error(), R"(Unknown window type: "Mixed")");
    EXPECT_EQ(window_type_from_query("a\"\\").error(), R"(Unknown window type: "a\"\\")");
}

} // namespace
} // namespace velith::ui::session
