#pragma once

#include "support/comes_true.h"
#include "utils/tasks.h"

#include <gtest/gtest.h>

namespace velith::support {

// Ends the tests as the program ends: what still runs in the background is waited for. Including this is
// enough.
class ProgramEnd : public testing::Environment {
    void TearDown() override { EXPECT_TRUE(tasks::end_program(patience)); }
};

inline const auto* const program_end = testing::AddGlobalTestEnvironment(new ProgramEnd);

} // namespace velith::support
