/*
 * Checks that events without a listener leave nothing behind for a page to work through.
 */
#include "support/heard_page.h"

#include <gtest/gtest.h>

namespace velith::shell {
namespace {

TEST(Events, ThatNobodyHearsCostAPageNothing) {
    App app = App::without_windows({});
    support::HeardPage page(app);
    page.listen("heard");
    for (int i = 0; i < 100'000; ++i)
        app.emit("unheard", true);
    // Meant for another window: if it came through, the page would read false first.
    app.emit_to("other", "heard", false);
    app.emit("heard", true);
    const auto first = page.next();
    EXPECT_EQ(first.name + first.text, "heardtrue");
}

} // namespace
} // namespace velith::shell
