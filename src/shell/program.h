#pragma once

#include "shell/app_core.h"
#include "shell/held_keys.h"
#include "shell/page_window.h"
#include "shell/run.h"

#include <memory>
#include <string_view>
#include <vector>

namespace velith::shell {

// The running program, as its windows see it. For the main thread only.
struct Program {
    App app;
    Setup setup;
    WebKitWebContext* context = nullptr;
    WebKitSettings* settings = nullptr;
    SavedWindows places{app.paths().data};
    KeysForMovedTab keys_for_moved_tab;
    std::vector<std::unique_ptr<PageWindow>> windows;
    bool is_ending = false; // a signal has come, and only saves hold up the end

    Result<Window, std::string> open(const WindowDefinition& definition);
    void remove(PageWindow& window);
};

} // namespace velith::shell
