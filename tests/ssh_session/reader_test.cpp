#include "terminals.h"

namespace velith::ssh {
namespace {

using namespace test;

class ReaderTest : public TerminalsTest {};

TEST_F(ReaderTest, ShowsEverythingAndThenTheEnd) {
    const struct {
        std::string command;
        std::string heard;
    } rows[] = {
        {"printf one; sleep 0.1; printf two >&2; exit 7", R"(onetwo|{"exitStatus":7,"lost":null})"},
        {"printf one; kill -TERM $$", R"(one|{"exitStatus":null,"lost":null})"},
    };

    for (const auto& row : rows) {
        start(row.command);
        EXPECT_EQ(heard(), row.heard);
    }
}

} // namespace
} // namespace velith::ssh
