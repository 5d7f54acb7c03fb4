#pragma once

#include <atomic>
#include <functional>
#include <string>

// The linker leads the program's key derivations and flushes through the tests, which can then count them and
// let things happen while they last.
namespace velith::test {

struct SlowSteps {
    SlowSteps();
    ~SlowSteps();

    std::atomic<int> derivations = 0;
    unsigned cheap_from = 262144; // so many KiB or more are lowered to a few, for sealing and opening alike
    std::function<void()> while_deriving = [] {};
    std::function<void(const std::string& path)> while_flushing = [](const std::string&) {};
};

} // namespace velith::test
