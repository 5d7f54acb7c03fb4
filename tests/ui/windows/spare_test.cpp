/*
 * Checks how a spare detached window is built ahead of need, handed out, replaced and thrown away,
 * and which ids and types may form a detached window's address. The spare is driven by hand:
 * ensure queues a build, build_spare runs it and mark_ready plays the page. Time passes only when
 * a test moves the clock.
 */
#include "ui/windows/scene.h"

namespace velith::ui::drag {
namespace {

class Spare : public Scene {
  protected:
    Spare() { add_window({}, {}, {"a"}); }

    // The label of the next spare, whose page has said nothing yet.
    std::string built() {
        spare.ensure();
        return build_spare();
    }
};

TEST_F(Spare, IsHandedOutOnceItsOwnPageIsReady) {
    const auto label = built();
    // Neither a second ensure nor a ready message from another window makes the spare available,
    // and the lines below show that only one window was opened.
    spare.ensure();
    spare.mark_ready("main");
    EXPECT_FALSE(spare.take());
    EXPECT_EQ(make_spare(), label);
    EXPECT_EQ(desktop.take_lines(), Lines({"open /detached?window=" + *detached_window_id(label) +
                                               "&type=connection&spare=1&startHidden=1 0,0",
                                           "prepare " + label}));
    EXPECT_TRUE(spare.take()->keep());
    EXPECT_TRUE(desktop.report(label));
    EXPECT_FALSE(spare.is_spare(label));
    EXPECT_FALSE(spare.take());
}

TEST_F(Spare, IsReplacedWhenItsPageSaysNothingFor30Seconds) {
    const auto silent = built();
    // Exactly 30 seconds is still in time; one millisecond more and the next ensure replaces the
    // window.
    clock.move_by(30s);
    EXPECT_EQ(built(), silent);
    clock.move_by(1ms);
    const auto next = make_spare();
    EXPECT_NE(next, silent);
    EXPECT_FALSE(desktop.report(silent));
    // A spare whose page has spoken does not age, so an hour later it is still the same one.
    clock.move_by(1h);
    EXPECT_EQ(built(), next);
}

TEST_F(Spare, IsNotBuiltDuringADrag) {
    spare.ensure();
    carry("a", {});
    // The build was queued before the drag but yields nothing during it; the ensure that follows
    // does not even queue one.
    EXPECT_EQ(build_spare(), "");
    spare.ensure();
    EXPECT_TRUE(builds.empty());
    hand.give({}, false);
    EXPECT_NE(built(), "");
}

TEST_F(Spare, IsTriedAgainWhenItsWindowWasRefusedOrHasGone) {
    desktop.refuses_windows = true;
    EXPECT_EQ(built(), "");
    desktop.refuses_windows = false;
    desktop.destroy(make_spare());
    EXPECT_FALSE(spare.take());
    EXPECT_NE(built(), "");
}

TEST_F(Spare, GoesWithTheLastOtherWindow) {
    add_window("w", {}, {});
    const auto label = make_spare();
    EXPECT_FALSE(spare.is_last_window("main"));
    desktop.destroy("detached-w");
    EXPECT_TRUE(spare.is_last_window("main"));
    // The spare does not count as a window that keeps the program open, and it goes along when
    // main is destroyed.
    EXPECT_FALSE(spare.is_last_window(label));
    desktop.destroy("main");
    EXPECT_EQ(desktop.labels(), Lines());
}

TEST_F(Spare, IsDestroyedWhenItWasDiscardedWhileItWasBuilt) {
    // Discards after the build has begun but before the window is in the table, so the build has
    // to notice this once the window is open.
    desktop.while_opening = [&](const std::string&) { spare.discard(); };
    EXPECT_EQ(built(), "");
    EXPECT_EQ(desktop.labels(), Lines{"main"});
}

TEST(DetachedWindowUrl, TakesOnlyPlainIdsAndKnownTypes) {
    const auto url = [](std::string_view id, std::optional<std::string_view> type) {
        const auto made = detached_window_url(id, type);
        return made ? *made : made.error();
    };
    EXPECT_EQ(url("Ab_9-x", {}), "/detached?window=Ab_9-x");
    EXPECT_EQ(url("Ab_9-x", "mixed"), "/detached?window=Ab_9-x&type=mixed");
    EXPECT_EQ(url("", {}), R"(Invalid window id: "")");
    // Both arguments are wrong here, and the id is the one reported. The next row shows that types
    // are matched with their case.
    EXPECT_EQ(url("a&b", "Mixed"), R"(Invalid window id: "a&b")");
    EXPECT_EQ(url("a", "Mixed"), R"(Unknown window type: "Mixed")");
}

} // namespace
} // namespace velith::ui::drag
