/*
 * Checks that register_commands gives a body to each row of the command table, and gathers the
 * names without one so that a failure shows them all.
 */
#include "lib/commands.h"
#include "shell/command_table.h"

#include <gtest/gtest.h>

namespace velith::lib {
namespace {

TEST(Commands, AllOfTheTableHaveABody) {
    shell::Commands commands;
    register_commands(commands);
    std::vector<std::string> without_body;
    for (const auto& row : shell::command_table())
        if (!commands.find(row.name))
            without_body.push_back(row.name);
    EXPECT_EQ(without_body, std::vector<std::string>());
}

} // namespace
} // namespace velith::lib
