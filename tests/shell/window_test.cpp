#include "shell/window.h"
#include "shell/window_link.h"

#include <glib.h>
#include <gtest/gtest.h>

namespace velith::shell {
namespace {

// Sources are numbered in a row, so two of them tell how many were made in between.
guint next_source() {
    const guint source = g_idle_add([](gpointer) -> gboolean { return G_SOURCE_REMOVE; }, nullptr);
    g_source_remove(source);
    return source;
}

TEST(Window, KeepsOnlyTheNewestMoveWhileTheMainLoopIsBusy) {
    const auto link = std::make_shared<WindowLink>();
    link->report.lock()->emplace();
    Window window(link);
    const guint before = next_source();
    for (double x = 1; x <= 50; ++x)
        ASSERT_TRUE(window.move({x, 7}));
    EXPECT_EQ(next_source() - before - 1, 1u);
    EXPECT_EQ(link->move.lock()->position, Point(50, 7));
    g_main_context_iteration(nullptr, FALSE);
}

} // namespace
} // namespace velith::shell
