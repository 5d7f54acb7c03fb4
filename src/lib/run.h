#pragma once

#include "shell/config.h"
#include "shell/run.h"

#include <functional>

namespace velith::lib {

// The whole life of the program; never returns. The program for tests adjusts what the shell is given, and
// before all else what is built in.
[[noreturn]] void run(int count, char** arguments,
                      const std::function<void(shell::App, shell::Setup&)>& adjust = {},
                      const std::function<void(shell::AppConfig&)>& configure = {});

} // namespace velith::lib
