#pragma once

#include "shell/app.h"
#include "utils/result.h"

#include <string>
#include <vector>

namespace velith::ui {

// The windows that the built-in configuration describes. A closed main window is built again from them.
struct BuiltInWindows {
    std::vector<shell::WindowDefinition> entries;
};

// Brings the main window to the front, or builds it again when it was closed: its page then shows it.
// Building waits for the main thread.
Result<void, std::string> show_main_window(shell::App& app);

} // namespace velith::ui
