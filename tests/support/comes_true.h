#pragma once

#include <chrono>
#include <thread>

namespace velith::support {

// For what happens in the background and tells nobody. Gives up after half a minute.
inline bool comes_true(const auto& condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    for (; !condition(); std::this_thread::sleep_for(std::chrono::milliseconds(10)))
        if (std::chrono::steady_clock::now() > end)
            return false;
    return true;
}

} // namespace velith::support
