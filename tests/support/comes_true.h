#pragma once

#include <chrono>
#include <thread>

namespace velith::support {

// How long a test waits for what should come about in a moment: on a crowded machine that can be minutes.
constexpr std::chrono::minutes patience(4);

// For what happens in the background and tells nobody.
inline bool comes_true(const auto& condition) {
    const auto end = std::chrono::steady_clock::now() + patience;
    for (; !condition(); std::this_thread::sleep_for(std::chrono::milliseconds(10)))
        if (std::chrono::steady_clock::now() > end)
            return false;
    return true;
}

} // namespace velith::support
