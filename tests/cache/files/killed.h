#pragma once

#include <functional>

namespace velith::test {

// Runs the work in a process of its own, which ends right after its n-th rename, second name, removal or
// flush of a file, whoever asks for it. False when the work got to its end first.
bool is_killed_after(int steps, const std::function<void()>& work);

} // namespace velith::test
