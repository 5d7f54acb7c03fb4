/*
 * Checks random bytes and ids by what holds for all but a negligible share of draws, such as two
 * results being different.
 */
#include "utils/id.h"
#include "utils/random.h"

#include <gtest/gtest.h>
#include <regex>

using namespace velith;

namespace {

TEST(Random, FillsTheWholeBuffer) {
    random::fill_os_random({});
    EXPECT_NE(random::os_random<32>(), random::os_random<32>());
    std::vector<std::uint8_t> large(1 << 20);
    random::fill_os_random(large);
    // A fill that stopped early would leave these last bytes zero.
    EXPECT_NE(std::vector(large.end() - 32, large.end()), std::vector<std::uint8_t>(32));
}

TEST(Id, IsMadeOnlyWhereThereIsNone) {
    EXPECT_EQ(id::or_generate("x"), "x");
    // An empty id still counts as given.
    EXPECT_EQ(id::or_generate(""), "");
    const std::regex uuid("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}");
    EXPECT_TRUE(std::regex_match(id::or_generate({}), uuid));
    EXPECT_NE(id::generate(), id::generate());
}

} // namespace
