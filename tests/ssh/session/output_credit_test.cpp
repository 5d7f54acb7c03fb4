/*
 * Checks how terminals share one budget for output that their pages have not acknowledged yet.
 * has_room passes a deadline that has already come, so wait reports the present state and does not
 * block.
 */
#include "ssh/session/output_credit.h"

#include <gtest/gtest.h>

namespace velith::ssh {
namespace {

bool has_room(OutputCredit& credit) {
    return credit.wait({}, std::chrono::steady_clock::now());
}

TEST(OutputCreditTest, IsSharedByTheTerminalsThatPrintMuch) {
    constexpr auto window = OutputCredit::window;
    OutputCredit first, quiet, unheard;
    for (auto* credit : {&first, &quiet})
        credit->acknowledge(0);
    first.spend(window);
    quiet.spend(1000);
    unheard.spend(2 * window); // its page has never acknowledged anything
    EXPECT_TRUE(has_room(first));
    EXPECT_TRUE(has_room(unheard));
    {
        OutputCredit second;
        second.acknowledge(0);
        second.spend(window / 2);
        // With two heavy terminals the share is half a window: first holds a whole one and must
        // wait, second holds exactly half and may go on until one byte more.
        EXPECT_FALSE(has_room(first));
        EXPECT_TRUE(has_room(second));
        EXPECT_TRUE(has_room(quiet));
        second.spend(1);
        EXPECT_FALSE(has_room(second));
        first.acknowledge(window);
        EXPECT_TRUE(has_room(second));
        first.spend(window);
        EXPECT_FALSE(has_room(first));
    }
    EXPECT_TRUE(has_room(first)); // the other terminal has ended
}

} // namespace
} // namespace velith::ssh
