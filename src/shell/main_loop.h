#pragma once

#include <functional>

namespace velith::shell {

// Runs the work on the main thread in a later turn of its loop, in the order in which it was posted.
void post_to_main(std::function<void()> work);

bool on_main_thread();

} // namespace velith::shell
