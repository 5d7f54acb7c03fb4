#pragma once

#include <glib.h>
#include <gtest/gtest.h>

namespace velith::support {

// Runs the main thread's loop until the condition holds, and fails after a minute.
template <class Condition>
void run_until(Condition condition) {
    const auto deadline = g_get_monotonic_time() + 60 * G_USEC_PER_SEC;
    const guint tick = g_timeout_add(10, [](gpointer) -> gboolean { return TRUE; }, nullptr);
    while (!condition() && g_get_monotonic_time() < deadline)
        g_main_context_iteration(nullptr, TRUE);
    g_source_remove(tick);
    EXPECT_TRUE(condition());
}

} // namespace velith::support
