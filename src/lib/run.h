#pragma once

#include "shell/config.h"
#include "shell/run.h"

#include <functional>

namespace velith::lib {

// The whole life of the program; never returns. Only the program for tests passes functions: `configure`
// changes the built-in settings, and later `adjust` what the shell is given.
[[noreturn]] void run(int count, char** arguments,
                      const std::function<void(shell::App, shell::Setup&)>& adjust = {},
                      const std::function<void(shell::AppConfig&)>& configure = {});

} // namespace velith::lib
