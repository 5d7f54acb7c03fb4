#pragma once

#include "shell/run.h"

#include <functional>

namespace velith::lib {

// The whole life of the program; never returns. The program for tests adjusts what the shell is given.
[[noreturn]] void run(int count, char** arguments,
                      const std::function<void(shell::App, shell::Setup&)>& adjust = {});

} // namespace velith::lib
