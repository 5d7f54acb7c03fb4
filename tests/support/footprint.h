#pragma once

#include "utils/tasks.h"

#include <filesystem>
#include <latch>
#include <vector>

namespace velith::support {

inline std::ptrdiff_t entries_of(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

inline std::ptrdiff_t open_descriptors() {
    return entries_of("/proc/self/fd");
}

// Without those that the pool keeps for later: they are all given something to do, and then not counted.
inline std::ptrdiff_t working_threads() {
    const auto fillers = entries_of("/proc/self/task");
    std::latch started(fillers);
    std::vector<tasks::Task> parked;
    for (std::ptrdiff_t i = 0; i < fillers; ++i)
        parked.emplace_back([&](const std::stop_token& stop) {
            started.count_down();
            tasks::Event().wait(stop);
        });
    started.wait();
    return entries_of("/proc/self/task") - fillers;
}

// With few looks: each leaves more threads in the pool.
inline bool comes_down_to_threads(std::ptrdiff_t most) {
    for (int seconds = 0; seconds < 8; tasks::wait_for({}, std::chrono::seconds(seconds++)))
        if (working_threads() <= most)
            return true;
    return false;
}

} // namespace velith::support
